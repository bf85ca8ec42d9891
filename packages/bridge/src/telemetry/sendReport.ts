import { randomUUID } from 'node:crypto'
import { BRIDGE_VERSION } from '../config/version'
import type { Reporter } from './reports'
import { scrubEvent, scrubOptions } from './scrub'

const SEND_WAIT_MS = 2000
const STACK_LINE = /^\s+at (?:(.+?) \()?(.+?):(\d+):(\d+)\)?$/

/** Posts one scrubbed event to the service whose address has the form `https://key@host/project`. */
export async function sendReport({ address, memberId, machineId }: Reporter, failure: unknown): Promise<void> {
  const error = failure instanceof Error ? failure : new Error(String(failure))
  const event = {
    event_id: randomUUID().replaceAll('-', ''),
    timestamp: Date.now() / 1000,
    level: 'error',
    platform: 'node',
    release: `varlo-bridge@${BRIDGE_VERSION}`,
    user: { id: memberId },
    tags: { process: 'bridge', machineId },
    contexts: { os: { name: process.platform }, runtime: { name: 'node', version: process.version } },
    exception: { values: [{ type: error.name, value: error.message, stacktrace: { frames: framesOf(error) } }] },
  }
  const envelope = [{ event_id: event.event_id }, { type: 'event' }, scrubEvent(event, scrubOptions(process.env))]
  const { origin, pathname, username } = new URL(address)
  await fetch(
    `${origin}${pathname.replace(/\/([^/]+)$/, '/api/$1/envelope/')}?sentry_version=7&sentry_key=${username}`,
    {
      method: 'POST',
      headers: { 'content-type': 'application/x-sentry-envelope' },
      body: envelope.map((part) => JSON.stringify(part)).join('\n'),
      signal: AbortSignal.timeout(SEND_WAIT_MS),
    },
  )
}

/** The oldest call first. The message is taken out before: its lines could pass for frames, which are not redacted. */
function framesOf({ stack = '', message }: Error) {
  const calls = stack.replace(message, '').split('\n').reverse()
  return calls.flatMap((line) => {
    const [, name, filename, lineno, colno] = STACK_LINE.exec(line) ?? []
    return filename ? [{ function: name, filename, lineno: Number(lineno), colno: Number(colno) }] : []
  })
}
