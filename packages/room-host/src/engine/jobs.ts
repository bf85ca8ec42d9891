/*
 * Keeps scheduled functions as rows of one table and works in the caller's transaction, so a job
 * appears or ends together with whatever else that transaction commits. A job is inserted as
 * pending, the scheduler takes it from there, and `finishJob` writes how it ended and when.
 * Finding jobs by state and finding old ones to delete both go through `findJobs`, each with its
 * own index.
 */
import type { Functions } from '../functions/functions'
import { JOBS_TABLE } from '../store/schema'
import type { Bound } from '../transaction/ranges'
import { scan } from '../transaction/scan'
import type { Transaction } from '../transaction/transaction'
import type { Json } from '../values/json'

const KEEP_FINISHED_MS = 7 * 24 * 60 * 60_000
const PRUNE_BATCH = 500

type Finished = { kind: 'success' | 'canceled' } | { kind: 'failed'; error: string }

/** A row of `_scheduled_functions`. */
export interface Job {
  _id: string
  name: string
  args: [Json]
  scheduledTime: number
  state: { kind: 'pending' | 'inProgress' } | Finished
}

export type JobRequest = { name: string; ts: number; args: Json }

export function addJob(transaction: Transaction, functions: Functions, { name, ts, args }: JobRequest): string {
  const kind = functions.kindOf(name)
  // Refused while scheduling, so the caller hears of it instead of a job failing later.
  if (kind !== 'mutation' && kind !== 'action') throw new Error(`There's no mutation or action ${name} to schedule.`)
  transaction.budget.spend('functions scheduled')
  // The time comes in seconds, and must not land a hair beside the millisecond that was meant.
  const scheduledTime = Math.round(ts * 1000)
  return transaction.insert(JOBS_TABLE, { name, args: [args], scheduledTime, state: { kind: 'pending' } })
}

/** A job that has already ended stays as it ended. */
export function finishJob(transaction: Transaction, id: string, state: Finished): void {
  if (transaction.tableOf(id).name !== JOBS_TABLE) throw new Error('This is not the id of a scheduled function.')
  const json = transaction.get(id)
  const kind = json && readJob(json).state.kind
  // An action canceled while it runs stays canceled: the outcome that the scheduler writes
  // afterwards finds neither state here. A row that is gone is left alone too.
  if (kind === 'pending' || kind === 'inProgress') transaction.patch(id, { state, completedTime: transaction.now })
}

/** The earliest first. */
export function jobsIn(transaction: Transaction, kind: Job['state']['kind'], limit: number): Job[] {
  return findJobs(transaction, 'by_state', [{ type: 'Eq', fieldPath: 'state.kind', value: kind }], limit)
}

/** Deletes some long finished jobs, and says whether to call again. */
export function pruneJobs(transaction: Transaction): boolean {
  const range: Bound[] = [
    { type: 'Gte', fieldPath: 'completedTime', value: 0 },
    { type: 'Lt', fieldPath: 'completedTime', value: transaction.now - KEEP_FINISHED_MS },
  ]
  const old = findJobs(transaction, 'by_completed', range, PRUNE_BATCH)
  for (const job of old) transaction.delete(job._id)
  // A full batch may have left some behind. With exactly 500 old jobs, one more call finds nothing
  // and answers false.
  return old.length === PRUNE_BATCH
}

function findJobs(transaction: Transaction, index: string, range: Bound[], limit: number): Job[] {
  const source = { type: 'IndexRange', indexName: `${JOBS_TABLE}.${index}`, range, order: null } as const
  // The scan is read to its end before anything is returned, so `pruneJobs` doesn't delete rows
  // under an open scan.
  return Array.from(scan(transaction, { source, operators: [{ limit }] }), ([, json]) => readJob(json))
}

function readJob(json: string): Job {
  return JSON.parse(json)
}
