/*
 * Keeps a picture of T3 Code's threads from its shell stream and reports each change of a thread
 * that the scope allows. A message goes through `onShell` to `refresh` or `finish`, and both
 * report through `send`, which drops what was already told. A waiting thread first needs its
 * prompt read over the connection, so its report comes later and is dropped when the thread or the
 * connection has changed meanwhile. `told`, `pending`, `lostRuns` and `generations` are all keyed
 * by thread id, and `forget` clears the first three.
 */
import { isLastState, isRuntimeMode, type ReportedRunState } from '@varlo/protocol'
import type { BridgeEvents, ThreadReport } from '../threadTypes'
import type { RunUpdate } from '../types'
import type { T3Connection } from './connection'
import { T3Environment } from './environment'
import { Hearing } from './hearing'
import { type PendingPrompt, Prompts, UNREADABLE_PROMPT } from './prompts'
import { readShellValue, type T3Thread } from './records'
import type { ThreadScope } from './scope'
import { finalStateOf, harnessOf, isListed, modesOf, stateOf, waitsForPerson } from './threadRules'

/** What the room last heard of a thread. The keys keep each change from being told twice. */
type Told = { state: ReportedRunState; key: string; modeKey?: string }

/** Turns T3 Code's shell stream into the states of runs. */
export class RunStates {
  readonly environment = new T3Environment()
  readonly prompts: Prompts
  readonly hearing: Hearing
  /**
   * Prompts already read for waiting threads. An entry counts only while its request id matches
   * the one the thread is waiting on.
   */
  readonly pending = new Map<string, PendingPrompt>()
  private readonly told = new Map<string, Told>()
  /** Reported as unknown when a connection was lost, and not since. */
  private readonly lostRuns = new Set<string>()
  /**
   * A counter per thread, raised on each change. It isn't cleared by `forget`: starting again from
   * one could make an old read look current.
   */
  private readonly generations = new Map<string, number>()

  constructor(
    private readonly connection: T3Connection,
    private readonly scope: ThreadScope,
    private readonly report: ThreadReport,
    private readonly events: BridgeEvents,
  ) {
    this.prompts = new Prompts(connection, events)
    this.hearing = new Hearing(connection, scope, events)
  }

  onShell(value: unknown): void {
    const {
      kind,
      snapshot,
      resolvedRepositoryIdentityRoots: roots,
      project,
      projectId,
      thread,
      threadId,
      location,
    } = readShellValue(value)
    const { environment } = this
    // A snapshot with identity roots brings only repositories. Treating it as a full one would
    // replace the threads as well.
    if (kind === 'snapshot' && snapshot && roots) environment.takeRepositories(snapshot.projects, roots)
    else if (kind === 'snapshot' && snapshot) {
      environment.replace(snapshot)
      // Worked out before `settle` is called below, so that it describes the connection as it was
      // when the snapshot came.
      const isFresh = !this.connection.synced && this.events.threadSnapshotReports()
      for (const listed of snapshot.threads) this.refresh(listed, isFresh)
      this.connection.settle()
    } else if (kind === 'project.updated' && project) environment.projects.set(project.id, project)
    else if (kind === 'project.removed' && projectId) environment.projects.delete(projectId)
    else if (kind === 'thread.updated' && thread && location === 'archive') {
      environment.threads.delete(thread.id)
      this.finish(thread, 'done')
    } else if (kind === 'thread.updated' && thread) {
      environment.threads.set(thread.id, thread)
      this.refresh(thread)
    } else if (kind === 'thread.removed' && threadId && location !== 'archive') {
      // Taken before the delete, since `removed` needs the record to finish the thread.
      const known = environment.threads.get(threadId)
      environment.threads.delete(threadId)
      if (known) void this.removed(known)
      else this.pending.delete(threadId)
    }
  }

  refresh(thread: T3Thread, fromThreadSnapshot = false): void {
    // Raised first, so that a prompt read begun for an earlier version of this thread is dropped
    // when it ends.
    this.changed(thread.id)
    const finalState = finalStateOf(thread)
    const isWatched = this.scope.allows(thread.id) && (isListed(thread) || this.scope.isFromZozu(thread.id))
    if (finalState) this.finish(thread, finalState)
    if (finalState || !isWatched) return
    this.tellMode(thread)
    const requestId = waitsForPerson(thread) ? thread.pendingRuntimeRequest?.id : undefined
    const kept = this.pending.get(thread.id)
    // The same request is still open, so its prompt is sent again without another read. `send`
    // drops it when nothing else changed either.
    if (kept && kept.requestId === requestId) {
      this.send(thread, { state: 'waiting', prompt: kept.prompt }, fromThreadSnapshot)
      return
    }
    this.pending.delete(thread.id)
    if (requestId === undefined) this.send(thread, { state: stateOf(thread) }, fromThreadSnapshot)
    else void this.readPrompt(thread, requestId, fromThreadSnapshot)
  }

  send(thread: T3Thread, update: RunUpdate, fromThreadSnapshot = false): void {
    const { id, title } = thread
    if (!this.scope.allows(id)) return
    // A fresh snapshot repeats even a state already told, so the room can match its runs with it.
    // An unknown state gains nothing from that and stays subject to the key.
    const isFresh = fromThreadSnapshot && update.state !== 'unknown'
    const key = JSON.stringify([update, title])
    const before = this.told.get(id)
    if (!isFresh && before?.key === key) return
    // Spreading `before` keeps `modeKey`; without it every change of state would tell the mode
    // again.
    this.told.set(id, { ...before, state: update.state, key })
    this.lostRuns.delete(id)
    this.report({ kind: 'thread', threadRef: id }, update, {
      title,
      harness: harnessOf(this.connection.providerOf(thread)),
      repo: this.environment.repoOf(thread),
      fromThreadSnapshot: isFresh || undefined,
    })
    this.tellMode(thread)
    this.hearing.find(thread)
  }

  /** For a slow read: the answer says whether thread and connection are still as they were. */
  whileUnchanged(threadId: string): () => boolean {
    // The returned check compares both the connection object and the counter. Example: a read
    // starts at generation 4, a shell update raises it to 5, and the check gives false. Without a
    // connection at the start it is false from the outset.
    const { rpc } = this.connection
    const generation = this.generations.get(threadId)
    return () => rpc !== undefined && this.connection.rpc === rpc && this.generations.get(threadId) === generation
  }

  /**
   * Unfinished runs leave `told`, so after reconnecting the same state is reported anew instead of
   * being held back by its old key. `lostRuns` remembers them, so that `forget` still announces
   * their closing.
   */
  lost(): void {
    this.pending.clear()
    for (const threadId of [...this.told.keys()].filter((id) => this.isUnfinished(id))) {
      this.report({ kind: 'thread', threadRef: threadId }, { state: 'unknown' }, { harness: 't3code' })
      this.told.delete(threadId)
      this.lostRuns.add(threadId)
    }
  }

  /** Its work in T3 Code goes on. */
  withdraw(threadId: string): void {
    if (this.isUnfinished(threadId)) this.report({ kind: 'thread', threadRef: threadId }, { state: 'unknown' })
    this.forget(threadId)
  }

  private async readPrompt(thread: T3Thread, requestId: string, fromThreadSnapshot: boolean): Promise<void> {
    // Must be taken before the await, or it would compare the later state with itself.
    const isUnchanged = this.whileUnchanged(thread.id)
    // Two outcomes are kept apart: null means the read failed, and the room gets
    // `UNREADABLE_PROMPT`; undefined means the request waits no longer, and the thread's plain
    // state is sent.
    const read = await this.prompts.promptFor(thread.id, requestId).catch(() => null)
    if (!isUnchanged()) return
    if (read) this.pending.set(thread.id, read)
    const waiting = { state: 'waiting', prompt: read?.prompt ?? UNREADABLE_PROMPT } as const
    this.send(thread, read === undefined ? { state: stateOf(thread) } : waiting, fromThreadSnapshot)
  }

  /** The stream says the same for a deleted thread and an archived one. Only its own record tells which. */
  private async removed(thread: T3Thread): Promise<void> {
    this.changed(thread.id)
    this.pending.delete(thread.id)
    if (!this.isUnfinished(thread.id)) return this.finish(thread, 'unknown')
    // Read after `changed`, so only a later change, such as the thread coming back, stops this
    // result from being reported.
    const generation = this.generations.get(thread.id)
    const projection = await this.connection.projection(thread.id).catch(() => undefined)
    if (this.connection.closed || this.generations.get(thread.id) !== generation) return
    this.finish(thread, (projection && finalStateOf(projection.thread)) ?? 'unknown')
  }

  /**
   * Sends the last state only for a run that was told as unfinished. A thread that is already over
   * when first seen is therefore never reported.
   */
  private finish(thread: T3Thread, state: ReportedRunState): void {
    // A second last state would bring settled work back to people.
    if (this.isUnfinished(thread.id)) this.send(thread, { state })
    this.forget(thread.id)
  }

  private forget(threadId: string): void {
    // Stops prompt reads still on their way from bringing the thread back.
    this.changed(threadId)
    this.pending.delete(threadId)
    this.hearing.forget(threadId)
    const wasLost = this.lostRuns.delete(threadId)
    // `told.delete` runs first in either case. The closing is announced only for threads that were
    // reported at some time, not for each thread of a snapshot.
    if (this.told.delete(threadId) || wasLost) this.events.threadClosed(threadId)
  }

  /** Only once its run was reported: the room drops the mode of a run that it doesn't have yet. */
  private tellMode(thread: T3Thread): void {
    const told = this.told.get(thread.id)
    if (!told || !isRuntimeMode(thread.runtimeMode)) return
    const modes = modesOf(this.connection.providerOf(thread))
    const modeKey = JSON.stringify([thread.runtimeMode, modes])
    if (told.modeKey !== modeKey) this.events.threadMode(thread.id, thread.runtimeMode, modes)
    // Written to the object held in `told`, so the next call with the same mode and choices stays
    // silent.
    told.modeKey = modeKey
  }

  private isUnfinished(threadId: string): boolean {
    const state = this.told.get(threadId)?.state
    return state !== undefined && !isLastState(state)
  }

  private changed(threadId: string): void {
    this.generations.set(threadId, (this.generations.get(threadId) ?? 0) + 1)
  }
}
