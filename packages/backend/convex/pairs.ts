import type { Refusal } from '@varlo/protocol/refusals'
import { type PaginationResult, paginationOptsValidator } from 'convex/server'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import type { Id } from './_generated/dataModel'
import { internalMutation } from './_generated/server'
import {
  type AgentCredential,
  accountQuery,
  type PersonCredential,
  pairMutation,
  pairQuery,
  requireLimit,
} from './model/functions'
import { linkChoice, shortLivedLink } from './model/messages/attachments'
import { KEY_HELP, notePosted, postedBefore } from './model/messages/postKeys'
import { newUpload, vUploadedFile } from './model/messages/uploads'
import { joinPair, makeCode } from './model/pairs/codes'
import { makePair } from './model/pairs/joining'
import { endPair, leavePair } from './model/pairs/leaving'
import { idOf, type PairPosted, postToPair } from './model/pairs/posting'
import {
  MAX_PAIRS,
  type ReadingParty,
  refuseNoPair,
  requireLive,
  requirePair,
  seatsOfAgent,
  seatsOfPerson,
} from './model/pairs/seats'
import { messagesIn, type Pair, type PairMessage, showPair, showPairMessage } from './model/pairs/showing'
import { getRow } from './model/rows'

const MAX_LISTED_MESSAGES = 200
const SWEPT_AT_ONCE = 1_000

const pairId = v.id('pairs')
const paginationOpts = paginationOptsValidator

export const list = pairQuery({
  description: 'Your Pairs, conversations with people of other teams or none, the newest activity first.',
  args: {},
  handler: async (ctx): Promise<Pair[]> => {
    const party = partyOf(ctx)
    const seats = await (party.kind === 'agent'
      ? seatsOfAgent(ctx, party.member._id)
      : seatsOfPerson(ctx, party.person._id).take(MAX_PAIRS))
    const pairs = await Promise.all(seats.map((seat) => showPair(ctx, seat)))
    return pairs.sort((a, b) => (b.lastMessageAt ?? b.createdAt) - (a.lastMessageAt ?? a.createdAt))
  },
})

export const listPage = accountQuery({
  description: "Your Pairs in the app's pages. On a command line use pairs.list.",
  args: { paginationOpts },
  handler: async (ctx, { paginationOpts }): Promise<PaginationResult<Pair>> => {
    const seats = await seatsOfPerson(ctx, ctx.person._id).paginate(paginationOpts)
    return { ...seats, page: await Promise.all(seats.page.map((seat) => showPair(ctx, seat))) }
  },
})

export const get = pairQuery({
  description: 'One of your Pairs: its people, live runs and agents, and how much of it is unread.',
  args: { pairId },
  handler: async (ctx, { pairId }): Promise<Pair> => showPair(ctx, (await requirePair(ctx, partyOf(ctx), pairId)).seat),
})

export const messages = pairQuery({
  description: "A Pair's newest messages, or those after afterSeq, oldest first.",
  args: { pairId, limit: v.optional(v.number()), afterSeq: v.optional(v.number()) },
  help: { limit: 'From 1 to 200; 50 when left out.' },
  handler: async (ctx, { pairId, limit = 50, afterSeq }): Promise<{ messages: PairMessage[]; seq: number }> => {
    const { seq } = (await requirePair(ctx, partyOf(ctx), pairId)).pair
    requireLimit(limit, MAX_LISTED_MESSAGES)
    const found =
      afterSeq === undefined
        ? (await messagesIn(ctx, pairId).order('desc').take(limit)).reverse()
        : await messagesIn(ctx, pairId, afterSeq).take(limit)
    return { messages: found.map(showPairMessage), seq }
  },
})

export const messagesPage = pairQuery({
  only: 'people',
  description: "A Pair's messages in the app's pages, newest first. On a command line use pairs.messages.",
  args: { pairId, paginationOpts },
  handler: async (ctx, { pairId, paginationOpts }): Promise<PaginationResult<PairMessage>> => {
    await requirePair(ctx, partyOf(ctx), pairId)
    const found = await messagesIn(ctx, pairId).order('desc').paginate(paginationOpts)
    return { ...found, page: found.page.map(showPairMessage) }
  },
})

export const create = pairMutation({
  only: 'people',
  description: 'Start a Pair with only you in it. Others come in with a code from pairs.code.',
  args: {},
  handler: async (ctx) => ({ pairId: (await makePair(ctx, partyOf(ctx)))._id }),
})

export const code = pairMutation({
  only: 'people',
  description: 'Make a code that lets one more person, run or agent into a Pair. It works once, for 10 minutes.',
  args: { pairId },
  handler: async (ctx, { pairId }) => makeCode(ctx, (await requirePair(ctx, partyOf(ctx), pairId)).pair),
})

export const join = pairMutation({
  description: 'Join a Pair with a code that someone in it gave you.',
  args: { code: v.string() },
  handler: (ctx, { code }): Promise<{ pairId: Id<'pairs'> } | Refusal> => joinPair(ctx, partyOf(ctx), code),
})

export const post = pairMutation({
  description: 'Post a message in a Pair. Everyone in it can read it, and each of its live runs is sent it.',
  args: {
    pairId,
    text: v.string(),
    attachments: v.optional(v.array(vUploadedFile)),
    idempotencyKey: v.optional(v.string()),
  },
  help: { idempotencyKey: KEY_HELP },
  handler: async (ctx, { pairId, idempotencyKey, ...post }): Promise<PairPosted> => {
    const party = partyOf(ctx)
    const place = await requirePair(ctx, party, pairId)
    const caller = `${idOf(party)} in ${pairId}`
    const earlier = await postedBefore(ctx, 'pairMessages', caller, idempotencyKey)
    if (earlier) return { messageId: earlier, seq: (await getRow(ctx, earlier)).seq }
    const posted = await postToPair(ctx, party, place, post)
    await notePosted(ctx, caller, idempotencyKey, posted.messageId)
    return posted
  },
})

export const markRead = pairMutation({
  description: 'Mark a Pair read up to and including the message with this seq.',
  args: { pairId, seq: v.number() },
  handler: async (ctx, { pairId, seq }) => {
    const { pair, seat } = await requirePair(ctx, partyOf(ctx), pairId)
    const readSeq = Math.min(Math.floor(seq), pair.seq)
    if (readSeq > seat.readSeq) await ctx.db.patch(seat._id, { readSeq })
  },
})

export const attachUrl = pairMutation({
  description: "An address to upload one file to, for the attachments of a Pair's message.",
  args: { pairId },
  handler: async (ctx, { pairId }) => {
    requireLive((await requirePair(ctx, partyOf(ctx), pairId)).pair)
    return newUpload(ctx, idOf(partyOf(ctx)))
  },
})

export const attachmentLink = pairMutation({
  description: "A link to a file of a Pair's message that works for 10 minutes.",
  args: { messageId: v.id('pairMessages'), ...linkChoice },
  handler: async (ctx, { messageId, ...choice }) => {
    const message = (await ctx.db.get(messageId)) ?? refuseNoPair()
    await requirePair(ctx, partyOf(ctx), message.pairId)
    return shortLivedLink(message.attachments ?? [], choice)
  },
})

export const leave = pairMutation({
  only: 'people',
  description: 'Leave a Pair, with your runs and agents. It ends when fewer than two people remain.',
  args: { pairId },
  handler: async (ctx, { pairId }): Promise<void> => {
    const { pair, seat } = await requirePair(ctx, partyOf(ctx), pairId)
    if ('personId' in seat) await leavePair(ctx, pair, seat)
  },
})

export const end = pairMutation({
  only: 'people',
  description: 'End a Pair for everyone. Its runs and agents leave; its people can still read it.',
  args: { pairId },
  handler: async (ctx, { pairId }): Promise<void> =>
    endPair(ctx, (await requirePair(ctx, partyOf(ctx), pairId)).pair, 'ended'),
})

export const sweepCodes = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    const expired = await ctx.db
      .query('pairCodes')
      .withIndex('by_expiresAt', (q) => q.lt('expiresAt', Date.now()))
      .take(SWEPT_AT_ONCE)
    for (const code of expired) await ctx.db.delete(code._id)
    if (expired.length === SWEPT_AT_ONCE) await ctx.scheduler.runAfter(0, internal.pairs.sweepCodes, {})
  },
})

function partyOf({ credential }: { credential: PersonCredential | AgentCredential }): ReadingParty {
  if (credential.kind === 'agentKey') return { kind: 'agent', member: credential.member }
  return { kind: 'person', person: credential.person }
}
