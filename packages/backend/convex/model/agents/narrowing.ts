import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'
import { keyLeavesBrowsers } from '../browsers/leaving'
import { putOutOfCalls } from '../calls/leaving'
import { leaveWork } from '../runs/leaving'
import { closeViewsOf } from '../spaces/views'
import { dropWishesOf } from '../surfaces/leaving'
import { unqueueTasksOf } from '../tasks/queue'
import { agentHoldsScope } from './heldScopes'

/** Once a key of an agent was revoked or lost scopes, ends what only those allowed: one line for each module. */
export async function endWhatKeysAllowed(ctx: MutationCtx, agent: Doc<'members'>, lost: string[]): Promise<void> {
  await unqueueTasksOf(ctx, agent)
  await leaveWork(ctx, agent, 'runs.start')
  // What is open already asks for no key again. The holder of another key may open it anew.
  if (lost.includes('messages.post')) await putOutOfCalls(ctx, agent)
  if (lost.includes('browsers.use')) await keyLeavesBrowsers(ctx, agent)
  if (lost.includes('spaces.drive') || lost.includes('zozu.read')) await closeViewsOf(ctx, agent._id)
  for (const scope of ['terminals.drive', 'spaces.drive'] as const) {
    if (!(await hasLost(ctx, agent, lost, scope))) continue
    await dropWishesOf(ctx, agent)
    await leaveWork(ctx, agent, scope)
  }
}

/** By its last key that had it. */
async function hasLost(ctx: MutationCtx, { agentId }: Doc<'members'>, lost: string[], scope: Scope): Promise<boolean> {
  return lost.includes(scope) && agentId !== undefined && !(await agentHoldsScope(ctx, agentId, scope))
}
