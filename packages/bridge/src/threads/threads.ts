/*
 * Takes what the room asks about agent threads and passes it to helpers that share one `needs`
 * object: the tables, the sharing state and a way to the running adapters. `load` reads the tables
 * and picks, and `start` then hands them to the adapters and keeps the handles it gets back. From
 * then on `receive` sends each message to its helper, which reaches the thread through
 * `needs.control`. Stopping sharing closes the handles but leaves tables, picks and watched
 * threads in place, so `resumeSharing` can take up where it left off.
 */
import type { Received, ReceivedMessage } from '@varlo/protocol'
import type { Adapter } from '../adapters'
import type { AdapterBridge } from '../adapters/threadTypes'
import type { Machine } from '../sharing/machineRules'
import type { BridgePart } from '../sharing/part'
import { type DeliveryNeeds, ThreadDeliveries } from './deliveries'
import { answerApproval, answerQuestion, interrupt, setMode, stopThread } from './input'
import type { ThreadNeeds } from './needs'
import { ThreadPicks } from './picks'
import { adapterListeners } from './reports'
import type { PairingIds } from './savedFile'
import { ThreadSends } from './sends'
import { expectThread, startThread } from './start'
import { ThreadTables } from './tables'
import { ThreadViews } from './views'
import { changeAccess, changeDriver, lowerAccess } from './wheel'

export type ThreadOptions = {
  /** Without these, nothing of threads outlasts the process. */
  threadsFile?: string
  t3SharingFile?: string
  threadRetryMs?: number
  pairing?: PairingIds
}

/**
 * Messages that carry a `threadRef` of their own, and two that can name their thread only inside
 * `source`.
 */
export type ThreadMessage =
  Extract<ReceivedMessage, { threadRef: string }> | Received<'answer_prompt' | 'run_messages_waiting'>

/** The agent threads of this computer. They live in T3 Code, and go on there whatever becomes of the bridge. */
export class Threads implements BridgePart {
  readonly picks: ThreadPicks
  private readonly needs: ThreadNeeds & DeliveryNeeds
  private readonly adapters: Adapter[]
  private readonly deliveries: ThreadDeliveries
  private readonly sends: ThreadSends
  private readonly views: ThreadViews
  /**
   * Filled by `start` and emptied by `stopSharing`. While it holds anything, `start` does nothing.
   */
  private handles: AdapterBridge[] = []

  constructor(needs: DeliveryNeeds & ThreadOptions & { machine: Machine; adapters: Adapter[] }) {
    const { machine, adapters, threadsFile, t3SharingFile, pairing } = needs
    const tables = new ThreadTables(machine, threadsFile, pairing)
    this.adapters = adapters
    // `control` looks through the handles at each call, so it gives undefined before `start` and
    // after a stop. A helper that kept its result would go on talking to a closed handle.
    this.needs = { ...needs, tables, control: () => this.handles.find(({ threads }) => threads)?.threads }
    this.deliveries = new ThreadDeliveries(this.needs)
    this.sends = new ThreadSends(this.needs, this.deliveries)
    this.views = new ThreadViews(this.needs)
    this.picks = new ThreadPicks({
      file: t3SharingFile,
      pairing,
      hasAdapter: adapters.some(({ startBridge }) => startBridge),
      isSharing: () => needs.sharing.isOn,
      local: () => this.handles.find(({ local }) => local)?.local,
    })
  }

  expectThread(message: Received<'start_thread'>): void {
    expectThread(this.needs, message)
  }

  startThread(message: Received<'start_thread'>, signal: AbortSignal): Promise<void> {
    return startThread(this.needs, message, signal)
  }

  /** The room may know a thread by several. */
  namesOf(ref: string): string[] {
    return this.needs.tables.namesOf(ref)
  }

  /** What must be answered is answered while sharing is stopped, too. History and diffs are read beside the queue. */
  async receive(message: ThreadMessage): Promise<void> {
    const { needs, views } = this
    // Only the messages that name their thread in `source` use this. The other cases read
    // `message.threadRef`.
    const threadRef = 'source' in message && message.source?.kind === 'thread' ? message.source.threadRef : ''
    switch (message.type) {
      case 'stop_thread':
        this.deliveries.stop(message.threadRef)
        return stopThread(needs, message)
      case 'change_thread_access':
        return changeAccess(needs, message)
      case 'thread_driver_changed':
        return changeDriver(needs, message)
      case 'send_thread_message':
        return this.sends.send(message)
      case 'answer_prompt':
        return answerApproval(needs, threadRef, message)
      case 'watch_thread':
        return views.watch(message.threadRef)
      case 'unwatch_thread':
        return views.unwatch(message.threadRef)
      case 'thread_history':
        // `receive` resolves without waiting for the page. A failed read is answered inside
        // `ThreadViews`, so this catch only keeps a failed send from becoming an unhandled
        // rejection.
        return void views.history(message).catch(() => {})
      case 'thread_diff_request':
        return void views.diff(message).catch(() => {})
    }
    // The types above have returned by now. What is left would act on a running thread, and is
    // dropped without an answer while sharing is off.
    if (!needs.sharing.isOn) return
    switch (message.type) {
      case 'run_messages_waiting':
        return this.deliveries.deliverTo(threadRef)
      case 'set_thread_mode':
        return setMode(needs, message)
      case 'interrupt_thread':
        return interrupt(needs, message)
      case 'answer_question':
        return answerQuestion(needs, message)
      default:
        // The compiler fails here when `ThreadMessage` gains a type that neither switch handles.
        return message satisfies never
    }
  }

  /**
   * Must be done before `start`, which gives the adapters the launched threads and applied picks
   * as they stand at that moment.
   */
  async load(): Promise<void> {
    await this.needs.tables.load()
    await this.picks.load()
  }

  start(): void {
    // A second call changes nothing while handles are open. If no adapter gave a handle, the next
    // call asks them all again.
    if (!this.needs.sharing.isOn || this.handles.length > 0) return
    const { report, events } = adapterListeners(this.needs, this.deliveries)
    // The adapters get a copy of the launched threads, so later changes to the table don't show up
    // in theirs.
    const saved = { launched: new Map(this.needs.tables.launched), shared: this.picks.applied }
    this.handles = this.adapters.flatMap((adapter) => adapter.startBridge?.(report, saved, events) ?? [])
    // Comes after the handles are set, because watching goes through `control`, which finds
    // nothing before that.
    this.views.watchAgain()
  }

  stopSharing(): void {
    this.deliveries.dropAll()
    // `splice` empties the list before the first handle closes, so `control` no longer finds a
    // handle that is closing, and a second stop closes nothing twice.
    for (const handle of this.handles.splice(0)) handle.close()
  }

  resumeSharing(): void {
    this.start()
  }

  limitsChanged(): Promise<void> {
    return lowerAccess(this.needs)
  }

  async unlink(): Promise<void> {
    // Goes first, so that updates which arrive while the tables and picks are being forgotten are
    // no longer sent.
    this.views.clear()
    await this.needs.tables.forget()
    await this.picks.forget()
  }

  close(): void {
    this.stopSharing()
  }
}
