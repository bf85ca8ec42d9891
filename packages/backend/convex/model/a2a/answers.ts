import { cutWhole } from '@varlo/protocol/cutWhole'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { SECOND_MS } from '../../lib/durations'
import { answeringRefusals, refuse } from '../functions/refuse'
import { getMember } from '../members/members'
import { showVell } from '../members/vell'
import { postMessage } from '../messages/posting'
import { getRow } from '../rows'
import { type A2aRun, findA2aRun } from './records'
import { isAsking, lastStateOf } from './states'
import type { Proposal, Report } from './tables'
import { MESSAGE_LENGTH } from './wire'

const PROPOSAL_MS = 30 * SECOND_MS
const MAX_HELD = 5

type Decision = { open: boolean; by?: Id<'members'> }

/** In the chat that the run came from, its questions and its final answer are posted as the agent. */
export async function postReport(ctx: MutationCtx, row: A2aRun, report: Report): Promise<void> {
  const { state, message } = report
  const run = await getRow(ctx, row.runId)
  const triggerMessageId = run.place?.messageId
  const mayPropose = message?.openThread && !row.rootId && !row.hasProposed && !(await isWithVell(ctx, run))
  const wish = mayPropose ? message.openThread : undefined
  const isDone = lastStateOf(state) === 'done'
  const text = message?.text ?? (isDone ? resultWords(report) : undefined)
  const postedId = `${state} ${message?.id}`
  if (!row.channelId || !text || postedId === row.postedId || !(isDone || isAsking(state) || wish)) return

  await ctx.db.patch(row._id, { postedId })
  if (row.proposing) {
    return ctx.db.patch(row._id, {
      proposing: { ...row.proposing, held: [...row.proposing.held, text].slice(-MAX_HELD) },
    })
  }
  if (!wish || !triggerMessageId || !run.startedBy) return void (await postAsAgent(ctx, row, text))
  const expiresAt = Date.now() + PROPOSAL_MS
  const proposal: Proposal = {
    status: 'pending',
    expiresAt,
    title: wish.title,
    triggerMessageId,
    askedOf: run.startedBy,
  }
  const messageId = await postAsAgent(ctx, row, text, proposal)
  if (!messageId) return
  await ctx.db.patch(row._id, { hasProposed: true, proposing: { messageId, held: [] } })
  await ctx.scheduler.runAt(expiresAt, internal.a2aJobs.acceptProposal, { runId: row.runId })
}

export async function answerProposal(
  ctx: MutationCtx,
  caller: Doc<'members'>,
  { a2a }: Doc<'messages'>,
  open: boolean,
) {
  if (!a2a?.proposal) refuse('invalid', 'That message proposes no thread.')
  const { askedOf, status } = a2a.proposal
  if (askedOf !== caller._id) refuse('forbidden', `Only ${(await getMember(ctx, askedOf)).name} can answer that.`)
  if (status !== 'pending') refuse('conflict', 'That was already decided.')
  await decideProposal(ctx, a2a.runId, { open, by: caller._id })
}

export async function decideProposal(ctx: MutationCtx, runId: Id<'runs'>, decision: Decision): Promise<void> {
  const row = await findA2aRun(ctx, runId)
  if (!row?.proposing) return
  const { messageId, held } = row.proposing
  const pending = (await ctx.db.get(messageId))?.a2a?.proposal
  const proposal = pending && { ...pending, ...(await outcomeOf(ctx, pending, decision)) }
  if (proposal) await ctx.db.patch(messageId, { a2a: { runId, proposal } })
  const rootId = proposal?.status === 'accepted' ? proposal.triggerMessageId : row.rootId
  await ctx.db.patch(row._id, { proposing: undefined, rootId })
  for (const text of held) await postAsAgent(ctx, { ...row, rootId }, text)
}

/** The run's thread, for as long as its first message stands. */
export async function standingRoot(ctx: QueryCtx, rootId: Id<'messages'> | undefined) {
  const root = rootId && (await ctx.db.get(rootId))
  return root && root.deletedAt === undefined ? root._id : undefined
}

/** The Inbox shows neither a proposal nor a thread, so there the answers would seem never to come. */
async function isWithVell(ctx: QueryCtx, { startedBy, place }: Doc<'runs'>): Promise<boolean> {
  const vell = startedBy && (await showVell(ctx, await getMember(ctx, startedBy)))
  return Boolean(vell && vell.channelId === place?.channelId)
}

async function outcomeOf(ctx: QueryCtx, proposal: Proposal, { open, by }: Decision): Promise<Partial<Proposal>> {
  if (await standingRoot(ctx, proposal.triggerMessageId))
    return { status: open ? 'accepted' : 'declined', decidedBy: by }
  return { status: 'canceled', reason: 'No thread opened: the message that it was for is gone.' }
}

function resultWords({ artifacts }: Report): string {
  const words = artifacts.map(({ text, name }) => text ?? name ?? 'Result')
  return cutWhole(words.join('\n\n'), MESSAGE_LENGTH).trim()
}

/** Nothing where the agent can't post any more: its run goes on all the same. */
async function postAsAgent(ctx: MutationCtx, row: A2aRun, text: string, proposal?: Proposal) {
  const { runId, channelId } = row
  if (!channelId) return undefined
  const agent = await getMember(ctx, (await getRow(ctx, row.agentId)).memberId)
  // A gateway holds no key, so its words give no run a message.
  const body = text.replaceAll('<@run:', '<@ run:')
  const post = { body, replyTo: await standingRoot(ctx, row.rootId), acknowledgeWarning: true }
  const writer = { member: agent, overA2a: { a2a: { runId, proposal } } }
  const posted = await answeringRefusals(ctx, (ctx) => postMessage(ctx, writer, channelId, post))
  return 'refused' in posted ? undefined : posted._id
}
