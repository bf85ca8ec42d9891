import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { whyNoWorkFrom } from '../a2a/endpoints'
import { findDirect, findOrMakeDirect } from '../channels/direct'
import { refuse } from '../functions/refuse'
import { getMember, requireMember } from './members'

/** The agent that a person has chosen to answer them in their Inbox. */
export interface Vell {
  memberId: Id<'members'>
  /** Their direct message. */
  channelId: Id<'channels'>
  name: string
  reach: NonNullable<Doc<'members'>['reach']> | null
}

/** The choice goes with the agent: once that has left the team, there is none. */
export async function showVell(ctx: QueryCtx, member: Doc<'members'>): Promise<Vell | null> {
  const agent = member.vell && (await getMember(ctx, member.vell))
  if (!agent || agent.removedAt !== undefined) return null
  const channel = await findDirect(ctx, member.teamId, [member._id, agent._id])
  return channel && { memberId: agent._id, channelId: channel._id, name: agent.name, reach: agent.reach ?? null }
}

export async function chooseVell(ctx: MutationCtx, member: Doc<'members'>, agentMemberId: Id<'members'> | null) {
  if (agentMemberId) {
    const agent = await requireMember(ctx, member, agentMemberId)
    if (agent.kind !== 'agent') refuse('invalid', 'Only an agent can be your Vell.')
    const refusal = await whyNoWorkFrom(ctx, agent, member)
    if (refusal) refuse('forbidden', refusal)
    await findOrMakeDirect(ctx, member, { memberIds: [agentMemberId] })
  }
  await ctx.db.patch(member._id, { vell: agentMemberId ?? undefined })
}
