import { type ObjectType, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { htmlWords } from '../../lib/htmlWords'
import { readableChannel, requireChannel } from '../channels/access'
import { nameFor } from '../channels/listing'
import { refuse } from '../functions/refuse'
import { memberReader, type ReadMember } from '../members/memberRefs'
import { remembered, whileFitting } from '../rows'
import { showAttachments } from './attachments'
import { readCursor } from './paging'
import type { Message } from './showing'
import { bodyWithNames } from './words'

const PAGE_SIZE = 20
// What Convex's text search takes, and gives.
const MAX_WORDS = 16
const MAX_HITS = 1_000
// A word of a megabyte makes a pattern that takes seconds.
const MAX_QUERY_LENGTH = 1_000
// It passes over words from about 32 bytes on, so a commit hash or a line of Chinese goes by its start.
const MAX_WORD_BYTES = 30
const WORD = /[\p{L}\p{N}]+/gu

export const searchChoice = {
  query: v.string(),
  cursor: v.optional(v.union(v.string(), v.null())),
  sort: v.optional(v.literal('newest')),
  channelId: v.optional(v.id('channels')),
  authorId: v.optional(v.id('members')),
  from: v.optional(v.number()),
  to: v.optional(v.number()),
  has: v.optional(v.union(v.literal('attachment'), v.literal('link'))),
}
type SearchChoice = ObjectType<typeof searchChoice>

export type SearchResult = Pick<
  Message,
  'messageId' | 'channelId' | 'author' | 'asRun' | 'attachments' | 'body' | 'format' | 'postedAt' | 'replyTo'
> & { channel: { kind: Doc<'channels'>['kind']; name: string } }

export type SearchPage = { results: SearchResult[]; isDone: boolean; cursor: string | null }

type Hit = { messageId: Id<'messages'>; postedAt: number; channel: Doc<'channels'> }

/** The cursor counts hits, so the live pages of one search move together when a message joins them. */
export async function searchMessages(ctx: QueryCtx, viewer: Doc<'members'>, choice: SearchChoice): Promise<SearchPage> {
  if (choice.query.trim() === '') refuse('invalid', 'Pass query: the words to look for.')
  if (choice.channelId) await requireChannel(ctx, viewer, choice.channelId)
  const start = readCursor(choice.cursor) ?? 0
  const end = start + PAGE_SIZE
  // The index sorts by relevance alone, so the newest can be told only from all hits.
  const hits = await findHits(ctx, viewer, choice, choice.sort ? MAX_HITS : end + 1)
  if (choice.sort) hits.sort((a, b) => b.postedAt - a.postedAt)
  const readMember = memberReader(ctx)
  const results = await Promise.all(hits.slice(start, end).map((hit) => showHit(ctx, viewer, readMember, hit)))
  const isDone = hits.length <= end
  return { results: results.flat(), isDone, cursor: isDone ? null : String(end) }
}

export async function indexWords(ctx: MutationCtx, message: Doc<'messages'>): Promise<void> {
  const { _id: messageId, teamId, channelId, authorId, postedAt, body, format, attachments } = message
  const whole = format === 'html' ? htmlWords(body) : await bodyWithNames(ctx, message)
  const longStarts = (whole.match(WORD) ?? []).filter((word) => startOf(word) !== word).map(startOf)
  const text = [whole, ...new Set(longStarts)].join(' ')
  const facts = { hasFile: attachments.length > 0, hasLink: /https?:\/\//i.test(body) }
  await ctx.db.insert('messageTexts', { messageId, text, postedAt, teamId, channelId, authorId, ...facts })
}

export async function forgetWords(ctx: MutationCtx, messageId: Id<'messages'>): Promise<void> {
  const words = await ctx.db
    .query('messageTexts')
    .withIndex('by_message', (q) => q.eq('messageId', messageId))
    .first()
  if (words) await ctx.db.delete(words._id)
}

async function findHits(ctx: QueryCtx, viewer: Doc<'members'>, choice: SearchChoice, wanted: number): Promise<Hit[]> {
  const words = (choice.query.slice(0, MAX_QUERY_LENGTH).match(WORD) ?? []).slice(0, MAX_WORDS)
  if (words.length === 0) return []
  // The index finds texts with any of the words, and only the last from its start.
  const starts = words.map((word) => new RegExp(`(?<![\\p{L}\\p{N}])${word}`, 'iu'))
  const { from = -Infinity, to = Infinity } = choice
  const readChannel = remembered((channelId: Id<'channels'>) => readableChannel(ctx, viewer, channelId))
  const hits: Hit[] = []
  const rows = whileFitting(lookUp(ctx, viewer.teamId, words, choice), MAX_HITS)
  for await (const { messageId, channelId, postedAt, text } of rows) {
    if (postedAt < from || postedAt > to || !starts.every((start) => start.test(text))) continue
    const channel = await readChannel(channelId)
    if (channel) hits.push({ messageId, postedAt, channel })
    if (hits.length === wanted) break
  }
  return hits
}

function lookUp(ctx: QueryCtx, teamId: Id<'teams'>, words: string[], { channelId, authorId, has }: SearchChoice) {
  return ctx.db.query('messageTexts').withSearchIndex('by_words', (q) => {
    let search = q.search('text', words.map(startOf).join(' ')).eq('teamId', teamId)
    if (channelId) search = search.eq('channelId', channelId)
    if (authorId) search = search.eq('authorId', authorId)
    return has ? search.eq(has === 'link' ? 'hasLink' : 'hasFile', true) : search
  })
}

function startOf(word: string): string {
  if (word.length * 3 <= MAX_WORD_BYTES) return word
  return word.slice(0, new TextEncoder().encodeInto(word, new Uint8Array(MAX_WORD_BYTES)).read)
}

async function showHit(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  readMember: ReadMember,
  { messageId, postedAt, channel }: Hit,
): Promise<SearchResult | []> {
  const message = await ctx.db.get(messageId)
  if (!message) return []
  return {
    messageId,
    channelId: channel._id,
    channel: { kind: channel.kind, name: await nameFor(ctx, viewer, channel, readMember) },
    author: await readMember(message.authorId),
    asRun: message.asRun,
    attachments: showAttachments(message.attachments, { restricted: channel.kind !== 'channel' }),
    body: message.body,
    format: message.format,
    postedAt,
    replyTo: message.rootId,
  }
}
