/*
 * Wraps two modes behind one interface: `inner` is the poller at first and the client once pairing
 * succeeds. Calls that need a session go through `paired`, which waits for a pairing attempt and
 * rejects with the caller's own error if there is still no client. The catalog, reconciling and
 * answering go to whichever mode is current.
 */
import { type ThreadControl, ThreadDeliveryError, ThreadStartError, type ThreadUpdate } from '../threadTypes'
import { startClient, type T3Mode, type T3Start } from './client'
import { startPolling } from './polling'
import { T3Error } from './t3client'

const NOT_PAIRED = "The bridge couldn't pair with T3 Code on this machine. Is T3 Code open?"

/** Polls, and tries to pair now and then and whenever the room asks for something. Once paired it is a client. */
export function startPairing(start: T3Start): T3Mode {
  // Kept here because the poller can't watch. The client gets all of them once it starts.
  const watched = new Map<string, (update: ThreadUpdate) => void>()
  let inner = startPolling(start)
  let client: Required<ThreadControl> | undefined
  let attempt: Promise<void> | undefined
  let timer: NodeJS.Timeout | undefined
  let isClosed = false

  async function pair(): Promise<void> {
    // An attempt made on request replaces the one scheduled.
    clearTimeout(timer)
    const session = await start.settings.pairBySelf({ skipWait: true })
    // Cleared before the outcome is looked at, so that a later call can try again.
    attempt = undefined
    if (isClosed) return
    if (!session) {
      timer = setTimeout(tryPairing, start.settings.refusedRetryMs).unref()
      return
    }
    // The poller must stop first, or both modes would report the same threads.
    inner.close()
    const started = startClient(session, start)
    inner = started
    client = started.threads
    for (const [ref, send] of watched) client.watch(ref, send)
  }

  function tryPairing(): Promise<void> {
    // Callers arriving during an attempt share it instead of starting another.
    attempt ??= pair()
    return attempt
  }

  async function paired(failure: Error = new T3Error('t3_unavailable', NOT_PAIRED)) {
    if (!client) await tryPairing()
    return client ?? Promise.reject(failure)
  }

  void tryPairing()
  return {
    threads: {
      shares: (ref) => client?.shares(ref) ?? false,
      // Doesn't try to pair: before pairing, the poller answers at once with `unavailable` or
      // `no_pending_approval`.
      answer: (...args) => inner.threads.answer(...args),
      start: async (...args) => (await paired(new ThreadStartError('t3_not_paired', NOT_PAIRED))).start(...args),
      deliver: async (...args) => (await paired(new ThreadDeliveryError(NOT_PAIRED))).deliver(...args),
      stop: async (...args) => (await paired()).stop(...args),
      send: async (...args) => (await paired()).send(...args),
      setMode: async (...args) => (await paired()).setMode(...args),
      interrupt: async (...args) => (await paired()).interrupt(...args),
      answerQuestion: async (...args) => (await paired()).answerQuestion(...args),
      history: async (...args) => (await paired()).history(...args),
      diff: async (...args) => (await paired()).diff(...args),
      watch(ref, send) {
        watched.set(ref, send)
        client?.watch(ref, send)
      },
      unwatch(ref) {
        watched.delete(ref)
        client?.unwatch(ref)
      },
    },
    catalog: () => inner.catalog(),
    reconcile: () => inner.reconcile(),
    close() {
      isClosed = true
      clearTimeout(timer)
      inner.close()
    },
  }
}
