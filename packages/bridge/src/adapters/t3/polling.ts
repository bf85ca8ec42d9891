/*
 * Runs the thread tool on a timer and reports the states of the picked threads as changes from
 * what was last reported. `reported` holds a key per thread, and both `poll` and `reconcile` drop
 * entries through `forget`, which reports the thread as unknown. Starting, stopping and answering
 * are all turned down here, since this mode only reads.
 */
import { jsonCommand } from '../process'
import { type RunInfo, ThreadStartError } from '../threadTypes'
import type { T3Mode, T3Start } from './client'
import { list, record, text } from './readers'
import { stateOf } from './threadRules'

const readListing = list(record({ threadId: text, title: text, status: text }))

/** Without a session the `t3` tool still tells the states of threads, and no more. */
export function startPolling({ settings, report, selection }: T3Start): T3Mode {
  const reported = new Map<string, string>()
  let timer: NodeJS.Timeout | undefined
  let isClosed = false

  /** The tool doesn't tell its environment, so threads picked in one aren't shared here. */
  const shared = () => (selection().environmentId ? [] : selection().threads)

  function forget(threadRef: string, info?: RunInfo): void {
    reported.delete(threadRef)
    report({ kind: 'thread', threadRef }, { state: 'unknown' }, info)
  }

  async function poll(): Promise<void> {
    const args = ['thread', 'list', '--project', settings.project ?? process.cwd(), '--json']
    const listing = shared().length > 0 ? await jsonCommand(settings.executable, args).catch(() => undefined) : []
    // The command may still run when `close` is called. Without this check a closed poller would
    // report again and set a new timer.
    if (isClosed) return
    // `undefined` marks a failed command, while an empty list only means that nothing was listed
    // or picked. Keys are copied because `forget` deletes from the map.
    if (listing === undefined) for (const threadRef of [...reported.keys()]) forget(threadRef, { harness: 't3code' })
    for (const { threadId: threadRef = '', title, status } of readListing(listing)) {
      // The tool shows no requests, so a waiting thread couldn't say what it waits for.
      const state = status === 'waiting' ? 'unknown' : stateOf({ status })
      const key = JSON.stringify([state, title])
      // The selection is read again here, as it may have changed while the command ran.
      if (!shared().includes(threadRef) || reported.get(threadRef) === key) continue
      reported.set(threadRef, key)
      report({ kind: 'thread', threadRef }, { state }, { title, harness: 't3code', repo: settings.project })
    }
    // Set only after a poll ends, so two never overlap however slow the tool is.
    timer = setTimeout(poll, settings.pollMs).unref()
  }

  const refuse = () =>
    Promise.reject(new ThreadStartError('t3_not_paired', 'Pair the bridge with T3 Code first: varlo-bridge t3-pair.'))

  void poll()
  return {
    threads: {
      shares: () => false,
      start: refuse,
      stop: refuse,
      answer: async (_ref, _promptId, _answer, requestId) => (requestId ? 'unavailable' : 'no_pending_approval'),
    },
    catalog: () => ({ state: 'not_paired', threads: [] }),
    reconcile() {
      for (const threadRef of [...reported.keys()]) if (!shared().includes(threadRef)) forget(threadRef)
    },
    close() {
      isClosed = true
      clearTimeout(timer)
    },
  }
}
