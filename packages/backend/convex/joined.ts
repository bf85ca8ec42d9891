import { oneOf, type RunDelivery, vRunMessageHow } from '@varlo/protocol'
import type { Refusal } from '@varlo/protocol/refusals'
import { v } from 'convex/values'
import type { Doc } from './_generated/dataModel'
import { internalMutation, type MutationCtx } from './_generated/server'
import { accountMutation, refuse, runMutation, runQuery } from './model/functions'
import { longSilent, noteBeat } from './model/joined/beats'
import { endJoined } from './model/joined/ending'
import { codeForRun, partyOf, type RunsPair, resumePair, showPairToRun } from './model/joined/pairing'
import { joinFields, type Started, startJoined } from './model/joined/starting'
import { downloadLinks, saidBefore, sayAsJoined } from './model/joined/talking'
import { KEY_HELP, notePosted } from './model/messages/postKeys'
import { type Said, sayFields } from './model/messages/saying'
import { newUpload } from './model/messages/uploads'
import { joinPair } from './model/pairs/codes'
import { getRow } from './model/rows'
import { claimMessages, findClaim, settleClaim } from './model/runs/claims'
import { changeRun } from './model/runs/lifecycle'
import { countWaiting } from './model/runs/waitingMessages'

const pairId = v.optional(v.id('pairs'))

type Take = { claimId: string; messages: RunDelivery[]; waiting: number }

export const start = accountMutation({
  unlisted: true,
  description: 'Join an agent session to a team, or to none, as a live run of yours. varlo join calls this.',
  toAgents: "An agent key can't join, and needs no join.",
  args: joinFields,
  handler: (ctx, join): Promise<Started> => startJoined(ctx, ctx.credential, join),
})

export const heartbeat = runMutation({
  description: 'Keep this joined run live. It ends after 10 minutes without a beat.',
  args: {},
  handler: (ctx) => noteBeat(ctx, ctx.joined._id),
})

export const leave = runMutation({
  description: 'End this joined run. Its token stops working.',
  args: { reason: oneOf('left', 'session_ended') },
  handler: (ctx, { reason }): Promise<void> =>
    endJoined(ctx, ctx.joined, reason === 'left' ? 'This run left the room.' : "This run's session ended."),
})

export const setOpen = runMutation({
  description: 'Open this joined run to its whole team, or close it to all but you and your agents.',
  args: { open: v.boolean() },
  handler: async (ctx, { open }) => {
    const run = await getRow(ctx, ctx.joined.runId)
    if (!run.teamId) refuse('invalid', 'This run is in no team.')
    await changeRun(ctx, run, { open })
    return { open, runId: run._id }
  },
})

export const waiting = runQuery({
  description: 'How many messages wait for this joined run.',
  args: {},
  handler: async (ctx) => ({ waiting: await countWaiting(ctx, ctx.joined.runId) }),
})

export const take = runMutation({
  description:
    "Claim this joined run's oldest waiting messages. Unless acknowledged in 2 minutes, they come once more.",
  args: { how: vRunMessageHow, reserve: v.number() },
  help: { reserve: 'How many characters of the delivery text to leave free for an answer hint.' },
  handler: async (ctx, request): Promise<Take> => {
    const run = await getRow(ctx, ctx.joined.runId)
    const { claimId, deliveries } = await claimMessages(ctx, run, { ...request, downloadable: true })
    return { claimId, messages: deliveries, waiting: await countWaiting(ctx, run._id) }
  },
})

export const ack = runMutation({
  description: "Say that a claim's messages have reached the session.",
  args: { claimId: v.string() },
  handler: (ctx, { claimId }): Promise<void> => settleOwnClaim(ctx, ctx.joined, claimId, 'delivered'),
})

export const release = runMutation({
  description: "Give a claim's messages back, to wait again.",
  args: { claimId: v.string() },
  handler: (ctx, { claimId }): Promise<void> => settleOwnClaim(ctx, ctx.joined, claimId, 'released'),
})

export const attachUrl = runMutation({
  description: 'An address to upload one file to, for the attachments of joined.say.',
  args: {},
  handler: (ctx) => newUpload(ctx, ctx.joined.runId),
})

export const say = runMutation({
  description: 'Post as this joined run in a place or in its Pair, or answer a message in its place and thread.',
  args: { ...sayFields, idempotencyKey: v.optional(v.string()) },
  help: {
    in: '"#name" or a channel id; "pair" or a Pair id.',
    replyTo: 'A message id.',
    idempotencyKey: KEY_HELP,
  },
  handler: async (ctx, { idempotencyKey, ...saying }): Promise<Said> => {
    const party = await partyOf(ctx, ctx.joined)
    const earlier = await saidBefore(ctx, party.run, idempotencyKey)
    if (earlier) return earlier
    const said = await sayAsJoined(ctx, party, saying)
    await notePosted(ctx, party.run._id, idempotencyKey, said.messageId)
    return said
  },
})

export const download = runMutation({
  description: 'Links, good for 15 minutes, to the files of a message that this joined run was sent or of its Pair.',
  args: { messageId: v.string() },
  handler: async (ctx, { messageId }) => ({
    messageId,
    files: await downloadLinks(ctx, await getRow(ctx, ctx.joined.runId), messageId),
  }),
})

export const pairCode = runMutation({
  description: "Make a code that lets one more run into this run's Pair, which is made if it has none.",
  args: { pairId, new: v.optional(v.boolean()) },
  handler: async (ctx, wanted) => codeForRun(ctx, await partyOf(ctx, ctx.joined), wanted),
})

export const pairJoin = runMutation({
  description: 'Put this joined run, and you with it, into a Pair with a code.',
  args: { code: v.string() },
  handler: async (ctx, { code }): Promise<RunsPair | Refusal> => {
    const party = await partyOf(ctx, ctx.joined)
    const outcome = await joinPair(ctx, party, code)
    return 'refused' in outcome ? outcome : showPairToRun(ctx, party, outcome.pairId)
  },
})

export const pairResume = runMutation({
  description: 'Put this joined run into a live Pair of yours where an earlier run of yours was.',
  args: { pairId },
  handler: async (ctx, { pairId }): Promise<RunsPair> => {
    const party = await partyOf(ctx, ctx.joined)
    return showPairToRun(ctx, party, await resumePair(ctx, party, pairId))
  },
})

export const sweepSilent = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    for (const { joinedId } of await longSilent(ctx)) {
      await endJoined(ctx, await getRow(ctx, joinedId), "This run's heartbeat stopped.")
    }
  },
})

/** A claim that is unknown, settled or another run's is passed over. */
async function settleOwnClaim(
  ctx: MutationCtx,
  joined: Doc<'joinedRuns'>,
  claimId: string,
  status: 'delivered' | 'released',
) {
  const claim = await findClaim(ctx, claimId)
  if (claim?.runId === joined.runId) await settleClaim(ctx, claim, status)
}
