/*
 * Runs due jobs one at a time, each step being one write of the engine, and sleeps until the next
 * is due. `wake` starts the loop in `runSteps` or asks a running one for another step; `runDue`
 * cleans up, then starts the earliest pending job. A mutation runs and is marked as ended in the
 * same transaction. An action is first committed as in progress, runs outside, and has its outcome
 * written by a later transaction.
 */
import { cutWhole } from '@varlo/protocol/cutWhole'
import { messageOf } from '@varlo/protocol/messageOf'
import type { Clock } from '../clock'
import { describeFailure, NOBODY } from '../functions/call'
import type { Functions } from '../functions/functions'
import { pruneAnswers } from '../store/answers'
import { JOBS_TABLE } from '../store/schema'
import type { Transaction } from '../transaction/transaction'
import type { Actions } from './actions'
import { Crons } from './crons'
import type { Engine } from './engine'
import { finishJob, type Job, jobsIn, pruneJobs } from './jobs'

const KEEP_ANSWERS_MS = 7 * 24 * 60 * 60_000
const PRUNE_EVERY_MS = 60 * 60_000
const RETRY_MS = 5000

/** Runs scheduled functions when they are due: a mutation exactly once, an action at most once. */
export class Scheduler {
  nextJobAt = Infinity
  /**
   * Zero is always due, so the first clean-up schedules the crons.
   */
  nextCronAt = 0
  private nextPruneAt = 0
  private cleanedUpAt = 0
  private readonly crons: Crons
  private readonly runningActions = new Set<Promise<unknown>>()
  private step: Promise<void> | undefined
  private isStepWanted = false
  private isClosed = false
  private cancelWake = () => {}

  constructor(
    private readonly engine: Engine,
    private readonly actions: Actions,
    private readonly functions: Functions,
    private readonly clock: Clock,
    private readonly log: (line: string) => void,
  ) {
    this.crons = new Crons(functions)
    const { byId } = engine.store.catalog.table(JOBS_TABLE)
    // The scheduler's own commits come by here too. During a step that only sets `isStepWanted`,
    // and another step follows.
    engine.onCommit = (written) => written.some((key) => key.indexNumber === byId.number) && this.wake()
    // Queued before the first step. The other way round, an action that this step had just started
    // would be taken for an interrupted one.
    engine.write(failInterruptedActions).catch((error) => this.report('The scheduler', error))
    this.wake()
  }

  wake(): void {
    this.isStepWanted = true
    if (!this.isClosed) this.step ??= this.runSteps()
  }

  /** Resolves when no scheduled mutation is due. */
  async idle(): Promise<void> {
    while (this.step) await this.step
  }

  /** The same, and no scheduled action is running. */
  async finished(): Promise<void> {
    // The end of an action is a commit that can wake the loop, and a step can start an action, so
    // both are looked at again after each wait.
    while (this.step || this.runningActions.size > 0) await Promise.all([this.step, ...this.runningActions])
  }

  async close(): Promise<void> {
    this.isClosed = true
    await this.idle()
    this.cancelWake()
  }

  private async runSteps(): Promise<void> {
    let wakeAt = Infinity
    do {
      // Cleared before the write, so that a wake during it isn't lost.
      this.isStepWanted = false
      try {
        wakeAt = await this.engine.write((transaction) => this.runDue(transaction))
      } catch (error) {
        this.report('The scheduler', error)
        // The failed transaction took the new cron jobs with it, but not the time noted here, so
        // the crons must be gone through again.
        this.nextCronAt = 0
        wakeAt = this.clock.now() + RETRY_MS
      }
    } while (!this.isClosed && (this.isStepWanted || wakeAt <= this.clock.now()))
    // Nothing is awaited between the loop's last check and this line, so no wake can fall between
    // them and go unheard.
    this.step = undefined
    this.cancelWake()
    if (!this.isClosed) this.cancelWake = this.clock.wakeAt(wakeAt, () => this.wake())
  }

  /** Answers when there is more to do. */
  private async runDue(transaction: Transaction): Promise<number> {
    const { now } = transaction
    if (this.clock.mayDelete()) this.cleanUp(transaction)
    const [job] = jobsIn(transaction, 'pending', 1)
    this.nextJobAt = job?.scheduledTime ?? Infinity
    if (job && job.scheduledTime <= now) await this.start(transaction, job)
    const nextCleanUpAt = this.clock.mayDelete() ? Math.min(this.nextCronAt, this.nextPruneAt) : now + RETRY_MS
    // After a start, `nextJobAt` is still the time of that job, which has passed. So the loop goes
    // round at once and looks for the next one.
    return Math.min(this.nextJobAt, nextCleanUpAt)
  }

  /** Most crons delete what is old, too. */
  private cleanUp(transaction: Transaction): void {
    const { now, store } = transaction
    // Without this, a clock set back from 10:00 to 8:00 would leave the next pruning at 11:00,
    // three hours away instead of due now.
    const wasSetBack = now < this.cleanedUpAt
    this.cleanedUpAt = now
    if (this.nextCronAt <= now || wasSetBack) this.nextCronAt = this.crons.scheduleDue(transaction)
    if (this.nextPruneAt > now && !wasSetBack) return
    // Answers get their turn once the jobs are done: 1200 old jobs take steps of 500, 500 and 200,
    // and the third goes on to the answers.
    const hasMore = pruneJobs(transaction) || pruneAnswers(store.sqlite, now - KEEP_ANSWERS_MS)
    this.nextPruneAt = hasMore ? now : now + PRUNE_EVERY_MS
  }

  private async start(transaction: Transaction, job: Job): Promise<void> {
    const call = { name: job.name, args: job.args[0], identity: NOBODY, isFromRoom: true }
    if (this.functions.kindOf(job.name) !== 'action') {
      // The inner `atomically` undoes only what a failed mutation wrote. The outer transaction
      // goes on and records the failure.
      const mutation = transaction.atomically(() => this.engine.runner.run(transaction, 'mutation', call))
      return finishJob(transaction, job._id, await this.outcome(job, mutation))
    }
    transaction.patch(job._id, { state: { kind: 'inProgress' } })
    // Waiting for the commit means that an action never starts from a transaction that is rolled
    // back, and that a restart finds it in progress.
    transaction.afterCommit.push(() => {
      const running = this.outcome(job, this.actions.run(call))
        .then((state) => this.engine.write((later) => finishJob(later, job._id, state)))
        .catch((error) => this.report(job.name, error))
        .finally(() => this.runningActions.delete(running))
      this.runningActions.add(running)
    })
  }

  /**
   * Turns a failure into a state instead of throwing, so the caller has something to record either
   * way.
   */
  private async outcome(job: Job, run: Promise<unknown>) {
    try {
      await run
      return { kind: 'success' } as const
    } catch (error) {
      this.report(job.name, error)
      return { kind: 'failed', error: cutWhole(messageOf(error), 2000) } as const
    }
  }

  // Nobody waits for scheduled work, so even a refusal is worth a line.
  private report(name: string, error: unknown): void {
    if (!this.isClosed) this.log(describeFailure(name, error) ?? `${name} failed: ${messageOf(error)}`)
  }
}

// What such an action had already done is unknown, so it isn't run again.
function failInterruptedActions(transaction: Transaction): void {
  for (const job of jobsIn(transaction, 'inProgress', Infinity)) {
    finishJob(transaction, job._id, { kind: 'failed', error: 'The room stopped while this action ran.' })
  }
}
