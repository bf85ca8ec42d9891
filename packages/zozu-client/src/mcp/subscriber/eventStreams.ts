import { retryDelay } from '@varlo/protocol/retryDelay'
import { SeenIds } from '../../events/seenIds'
import { switchUnder, whenStopped } from '../../events/stopping'
import type { Env } from '../../home'
import { realClock } from '../../waits/clock'
import { Attempt, type StreamListeners, type StreamWish } from './attempt'
import { spawnStdioTransport, type Transport } from './stdioTransport'
import { StreamFailure } from './streamFailure'

const MAX_SEEN_EVENT_IDS = 1000
const MIN_STABLE_MS = 1000

/** Any MCP server that offers the events extension: a ready transport, or a program to start. */
interface Subscriber extends StreamListeners {
  signal: AbortSignal
  transport?: Transport
  command?: string
  args?: string[]
  env?: Env
}

interface Reconnecting {
  connect?(attempt: number, signal: AbortSignal): Transport | Promise<Transport>
  reconnect?: boolean
  heartbeatMissedLimit?: number
  retryBaseMs?: number
  maxRetryMs?: number
  maxReconnectAttempts?: number
  onReconnect?(retry: { attempt: number; delayMs: number; cursor: string | null; error: unknown }): void
}

type SingleOptions = Subscriber & StreamWish & Reconnecting

/** One stream, with a watch on its heartbeats. A reconnection goes on after the last handled event. */
export async function openMcpEventStream(options: SingleOptions): Promise<{ cursor: string | null }> {
  const { signal, reconnect } = options
  const { missedLimit, retryBaseMs, maxRetryMs, maxAttempts } = checkedLimits(options)
  const { name, cursor = null, heartbeatMs } = options
  const wish = { name, arguments: options.arguments, cursor, heartbeatMs }
  const rules = { missedLimit, closingIsFailure: reconnect, handledIds: new SeenIds([], MAX_SEEN_EVENT_IDS) }
  let failureCount = 0
  for (let number = 1; !signal.aborted; number++) {
    let healthyFrom = Number.POSITIVE_INFINITY
    const listeners: StreamListeners = {
      onError: options.onError,
      onActive(start) {
        healthyFrom = Math.min(healthyFrom, Date.now() + Math.max(retryBaseMs, MIN_STABLE_MS))
        options.onActive?.(start)
      },
      async onEvent(event) {
        await options.onEvent(event)
        healthyFrom = 0
      },
    }
    const failure = await transportFor(options, number).then(
      (transport) => transport && new Attempt(transport, [wish], listeners, rules, signal).run(),
      (error) => (signal.aborted ? undefined : new StreamFailure(error, true)),
    )
    if (!failure) break
    failureCount = Date.now() >= healthyFrom ? 1 : failureCount + 1
    if (!reconnect || !failure.retryable || failureCount > maxAttempts) throw failure.original
    const delayMs = retryDelay(failureCount - 1, retryBaseMs, maxRetryMs)
    options.onReconnect?.({ attempt: failureCount, delayMs, cursor: wish.cursor, error: failure.original })
    await realClock.sleep(delayMs, signal)
  }
  return { cursor: wish.cursor }
}

/** Several streams over one connection, which is not made again. */
export async function openMcpEventStreams(options: Subscriber & { streams: StreamWish[] }) {
  const wishes = options.streams.map((wish) => ({ ...wish }))
  if (wishes.length > 0) {
    const failure = await new Attempt(
      ownTransport(options),
      wishes,
      options,
      { namesStreams: true },
      options.signal,
    ).run()
    if (failure) throw failure.original
  }
  return { cursors: Object.fromEntries(wishes.map(({ name, cursor = null }) => [name, cursor])) }
}

function checkedLimits(options: SingleOptions) {
  const { transport, heartbeatMissedLimit: missedLimit = 3, retryBaseMs = 250, maxRetryMs = 15_000 } = options
  const { maxReconnectAttempts: maxAttempts = Number.POSITIVE_INFINITY } = options
  const insist = (holds: boolean, complaint: string) => {
    if (!holds) throw new Error(`openMcpEventStream: ${complaint}`)
  }
  insist(!transport || !options.connect, 'pass either transport or connect, not both.')
  insist(!transport || !options.reconnect, 'reconnect requires connect or command, not a single-use transport.')
  insist(missedLimit >= 0, 'heartbeatMissedLimit must be a non-negative number or Infinity.')
  insist(Number.isFinite(retryBaseMs) && retryBaseMs >= 0, 'retryBaseMs must be a non-negative finite number.')
  insist(Number.isFinite(maxRetryMs) && maxRetryMs >= retryBaseMs, 'maxRetryMs must be a finite number >= retryBaseMs.')
  insist(
    maxAttempts >= 0 && Math.floor(maxAttempts) === maxAttempts,
    'maxReconnectAttempts must be a non-negative integer or Infinity.',
  )
  return { missedLimit, retryBaseMs, maxRetryMs, maxAttempts }
}

/** Nothing when the signal fires first. */
async function transportFor(options: SingleOptions, attempt: number): Promise<Transport | undefined> {
  if (!options.connect) return ownTransport(options)
  const connecting = Promise.resolve(options.connect(attempt, options.signal))
  const waiting = switchUnder(options.signal)
  const transport = await Promise.race([connecting, whenStopped(waiting.signal)]).finally(() => waiting.abort())
  if (!transport) connecting.then((late) => late.close()).catch(() => {})
  return transport ?? undefined
}

function ownTransport({ transport, command = process.execPath, args, env }: Subscriber): Transport {
  return transport ?? spawnStdioTransport(command, args, env)
}
