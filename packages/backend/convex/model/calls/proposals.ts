import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { canRead, isIn, refuseNotFound, requireChannel } from '../channels/access'
import { refuse } from '../functions/refuse'
import { accountableId } from '../members/memberRefs'
import { requireMember } from '../members/members'
import { postMessage } from '../messages/posting'
import { requireProject } from '../projects/projects'
import { addTask } from '../tasks/creating'
import { requireTitle } from '../tasks/tasks'
import { MAX_PROPOSALS } from './showCalls'

// Far less than a task may have: a channel's history and every Inbox read many of them at once.
const MAX_DESCRIPTION_LENGTH = 2_000

type ProposedTask = Pick<Doc<'callProposals'>, 'title' | 'description' | 'ownerId'>

/** Notes are often written once everyone has gone, so having been in the call is enough. */
export async function addNotes(
  ctx: MutationCtx,
  agent: Doc<'members'>,
  { call, channel }: { call: Doc<'calls'>; channel: Doc<'channels'> },
  { body, tasks = [] }: { body: string; tasks?: ProposedTask[] },
): Promise<Id<'messages'>> {
  if (!call.everyone.includes(agent._id)) refuse('conflict', 'Only an agent that joined the call writes its notes.')
  if (call.notesMessageId) refuse('conflict', 'This call has its notes already.')
  if (tasks.length > MAX_PROPOSALS) refuse('invalid', `Propose at most ${MAX_PROPOSALS} tasks.`)
  const titles = tasks.map(({ title }) => requireTitle(title))
  for (const { description = '', ownerId } of tasks) {
    if (description.length > MAX_DESCRIPTION_LENGTH) {
      refuse('invalid', `Use at most ${MAX_DESCRIPTION_LENGTH} characters for a description.`)
    }
    if (ownerId) await requireOwner(ctx, agent, channel, ownerId)
  }
  const { _id: notesMessageId } = await postMessage(ctx, { member: agent }, channel._id, { body })
  await ctx.db.patch(call._id, { notesMessageId })
  const place = { callId: call._id, teamId: call.teamId, channelId: channel._id }
  for (const [index, title] of titles.entries()) {
    await ctx.db.insert('callProposals', { ...tasks[index], title, ...place, status: 'pending' })
  }
  return notesMessageId
}

export async function acceptProposal(
  ctx: MutationCtx,
  member: Doc<'members'>,
  proposalId: Id<'callProposals'>,
  changes: { projectId?: Id<'projects'> | null; title?: string; ownerId?: Id<'members'> },
): Promise<Id<'tasks'>> {
  const { proposal, channel } = await requirePending(ctx, member, proposalId)
  const title = requireTitle(changes.title ?? proposal.title)
  if (changes.ownerId) await requireOwner(ctx, member, channel, changes.ownerId)
  if (changes.projectId) await requireProject(ctx, member, changes.projectId)
  const suggested = proposal.ownerId && (await canRead(ctx, proposal.ownerId, channel)) ? proposal.ownerId : undefined
  const ownerId = changes.ownerId ?? suggested ?? accountableId(member)
  await requireOwner(ctx, member, channel, ownerId)
  const projectId = changes.projectId === undefined ? channel.projectId : (changes.projectId ?? undefined)
  const place = channel.kind === 'channel' ? { projectId } : { channelId: channel._id }
  const taskId = await addTask(ctx, member, { title, description: proposal.description, ownerId, ...place })
  await ctx.db.patch(proposalId, { status: 'accepted', answeredBy: member._id, taskId })
  return taskId
}

export async function dismissProposal(ctx: MutationCtx, member: Doc<'members'>, proposalId: Id<'callProposals'>) {
  await requirePending(ctx, member, proposalId)
  await ctx.db.patch(proposalId, { status: 'dismissed', answeredBy: member._id })
}

async function requirePending(ctx: QueryCtx, member: Doc<'members'>, proposalId: Id<'callProposals'>) {
  const proposal = (await ctx.db.get(proposalId)) ?? refuseNotFound()
  const channel = await requireChannel(ctx, member, proposal.channelId)
  if (proposal.status !== 'pending') refuse('conflict', `This task was already ${proposal.status}.`)
  return { proposal, channel }
}

/** From a private place comes a private task, which its owner must be able to see. */
async function requireOwner(ctx: QueryCtx, caller: Doc<'members'>, channel: Doc<'channels'>, ownerId: Id<'members'>) {
  const owner = await requireMember(ctx, caller, ownerId)
  if (owner.kind !== 'person') refuse('invalid', 'A task is owned by a person.')
  if (!(await isIn(ctx, owner, channel))) refuse('invalid', `${owner.name} isn't in the conversation of this call.`)
}
