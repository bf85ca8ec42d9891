import type { Stats } from 'node:fs'
import { lstat, readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { isAbsolute, join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { jsonLine } from '@varlo/protocol/json'

const ANSWER_LENGTH_MAX = 524_288

/** We can't ask a socket's other end who it is, so all that leads there must be this user's. */
export async function controlSocket(home: string): Promise<string> {
  const usual = join(home, 'gateway.sock')
  if (await isOwnSocket(usual)) return usual
  // A home whose path is too long to hold a socket names another place.
  const pointer = `${usual}.path`
  const facts = await lstat(pointer)
  if (!isOwned(facts)) throw new Error(`${pointer} isn't this user's.`)
  if (!facts.isFile() || facts.mode & 0o077) throw new Error(`${pointer} is open to others.`)
  const target = (await readFile(pointer, 'utf8')).trim()
  if (!isAbsolute(target) || !target.endsWith('/control.sock'))
    throw new Error(`${pointer} doesn't name a control socket.`)
  if (!(await isOwnSocket(target))) throw new Error(`${target} isn't a socket.`)
  return target
}

export async function control(
  socketPath: string,
  request: object,
  timeoutMs: number,
): Promise<Record<string, unknown>> {
  const socket = connect(socketPath, () => socket.write(jsonLine({ protocol: 1, id: 1, ...request })))
  const unanswered = new Error("Hermes's gateway didn't answer.")
  const timer = setTimeout(() => socket.destroy(unanswered), timeoutMs)
  let text = ''
  try {
    for await (const chunk of socket.setEncoding('utf8')) {
      text += chunk
      if (text.length > ANSWER_LENGTH_MAX) throw new Error("Hermes's gateway answered too much.")
      if (text.includes('\n')) return readAnswer(JSON.parse(text.slice(0, text.indexOf('\n'))))
    }
    throw unanswered
  } finally {
    clearTimeout(timer)
  }
}

function readAnswer(answer: unknown): Record<string, unknown> {
  const { ok, result, error } = isRecord(answer) ? answer : {}
  if (ok === true && isRecord(result)) return result
  throw new Error(`Hermes's gateway refused: ${isRecord(error) ? JSON.stringify(error) : (error ?? 'no answer')}`)
}

async function isOwnSocket(path: string): Promise<boolean> {
  const facts = await lstat(path).catch(() => undefined)
  return facts !== undefined && isOwned(facts) && facts.isSocket()
}

function isOwned({ uid }: Stats): boolean {
  return uid === (process.getuid?.() ?? uid)
}
