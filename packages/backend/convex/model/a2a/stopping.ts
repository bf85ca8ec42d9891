import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { SECOND_MS } from '../../lib/durations'
import { getRow } from '../rows'
import { endUnsent } from './ending'
import { findEndpoint, gatewayOf } from './endpoints'
import { pollSoon } from './polls'
import type { A2aRun } from './records'
import { takeReport } from './reports'
import type { Answer } from './tables'
import { RPC_ERROR } from './wire'

const GIVE_UP_MS = 30 * SECOND_MS

type Cancel = NonNullable<A2aRun['cancel']>

/** Only the agent's own report ends a run that has reached it. */
export async function requestStop(ctx: MutationCtx, member: Doc<'members'>, row: A2aRun): Promise<void> {
  if (row.delivery === 'pending') return endUnsent(ctx, row, 'stopped')
  if (row.cancel?.status === 'pending') return
  const cancel: Cancel = { status: 'pending', by: member._id, at: Date.now() }
  await ctx.db.patch(row._id, { cancel })
  // While its first message is under way the task has no id: the answer to that asks.
  if (!row.taskId) return
  await askToCancel(ctx, { ...row, cancel })
  await pollSoon(ctx, row._id)
}

export async function askToCancel(ctx: MutationCtx, { runId, agentId, taskId, cancel }: A2aRun): Promise<void> {
  if (!cancel) return
  const gateway = gatewayOf(await findEndpoint(ctx, agentId))
  const stop = { runId, at: cancel.at }
  if (gateway && taskId) await ctx.scheduler.runAfter(0, internal.gateways.cancel, { ...stop, gateway, taskId })
  const answer = { kind: 'silent', problem: 'No answer in time' } as const
  await ctx.scheduler.runAfter(GIVE_UP_MS, internal.a2aJobs.takeCancel, { ...stop, answer })
}

export async function takeCancelAnswer(ctx: MutationCtx, row: A2aRun, cancel: Cancel, answer: Answer): Promise<void> {
  const outcome = outcomeOf(answer)
  await ctx.db.patch(row._id, { cancel: { ...cancel, ...outcome } })
  const endpoint = outcome.status !== 'failed' && (await findEndpoint(ctx, row.agentId))
  const support = outcome.status === 'unsupported' ? 'unsupported' : 'supported'
  if (endpoint && endpoint.cancel !== support) await ctx.db.patch(endpoint._id, { cancel: support })
  if (answer.kind === 'report' && row.following) await takeReport(ctx, await getRow(ctx, row._id), answer.report)
}

function outcomeOf(answer: Answer): Pick<Cancel, 'status' | 'error'> {
  if (answer.kind === 'report') return { status: 'sent' }
  const code = answer.kind === 'refused' && answer.code
  if (code === RPC_ERROR.UNSUPPORTED || code === RPC_ERROR.NO_SUCH_METHOD) return { status: 'unsupported' }
  return code === RPC_ERROR.NOT_CANCELABLE ? { status: 'not_cancelable' } : { status: 'failed', error: answer.problem }
}
