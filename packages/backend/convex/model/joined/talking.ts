import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { placeWords } from '../channels/places'
import { refuse } from '../functions/refuse'
import { fileUrl } from '../http/fileLinks'
import { getMember } from '../members/members'
import { findMessage } from '../messages/access'
import { postedBefore } from '../messages/postKeys'
import { requireWhere, type Said, type Saying, sayAsRun } from '../messages/saying'
import type { Attachment } from '../messages/tables'
import { postToPair } from '../pairs/posting'
import type { RunParty } from '../pairs/seats'
import { pairWords } from '../pairs/words'
import { findRow, getRow } from '../rows'
import { findCopy } from '../runs/waitingMessages'
import { findSeatOfRun } from './pairing'

const DOWNLOAD_LIFE_MS = 15 * MINUTE_MS

export async function sayAsJoined(ctx: MutationCtx, party: RunParty, saying: Saying): Promise<Said> {
  const { run } = party
  const noSuchPlace = `There's no ${requireWhere(saying)} you can post in.`
  const meant = await pairMeant(ctx, saying)
  if (!meant) return run.teamId ? sayAsRun(ctx, run, saying, noSuchPlace) : refuse('not_found', noSuchPlace)
  const seat = (await findSeatOfRun(ctx, run._id, meant.pairId)) ?? refuse('not_found', noSuchPlace)
  const pair = await getRow(ctx, seat.pairId)
  const { messageId, notDelivered } = await postToPair(ctx, party, { pair, seat }, saying)
  return { label: run.label, place: await pairWords(ctx, pair._id), messageId, notDelivered }
}

/** What the run has posted with this key already. */
export async function saidBefore(ctx: QueryCtx, run: Doc<'runs'>, key: string | undefined): Promise<Said | undefined> {
  const messageId = await postedBefore(ctx, 'messages', run._id, key)
  if (messageId) {
    const { channelId, rootId } = await getRow(ctx, messageId)
    return { label: run.label, place: await placeWords(ctx, { channelId, messageId: rootId }), messageId }
  }
  const pairMessageId = await postedBefore(ctx, 'pairMessages', run._id, key)
  if (!pairMessageId) return undefined
  const { pairId } = await getRow(ctx, pairMessageId)
  return { label: run.label, place: await pairWords(ctx, pairId), messageId: pairMessageId }
}

export async function downloadLinks(ctx: QueryCtx, run: Doc<'runs'>, messageId: string) {
  const files = (await filesFor(ctx, run, messageId)) ?? refuse('not_found', 'This run was sent no such message.')
  const link = { download: true, expiresAt: Date.now() + DOWNLOAD_LIFE_MS }
  return files.map((file) => ({ name: file.name, url: fileUrl(file, link), size: file.size }))
}

/** Null when the run means a place in its team; without `pairId` when it just says "pair". */
async function pairMeant(ctx: QueryCtx, { in: place = '', replyTo }: Saying): Promise<{ pairId?: Id<'pairs'> } | null> {
  if (replyTo) return findRow(ctx, 'pairMessages', replyTo)
  if (place.trim().toLowerCase() === 'pair') return {}
  const pairId = ctx.db.normalizeId('pairs', place.trim())
  return pairId && { pairId }
}

async function filesFor(ctx: QueryCtx, run: Doc<'runs'>, id: string): Promise<Attachment[] | undefined> {
  const pairMessage = await findRow(ctx, 'pairMessages', id)
  if (pairMessage) return (await findSeatOfRun(ctx, run._id, pairMessage.pairId)) && (pairMessage.attachments ?? [])
  const messageId = ctx.db.normalizeId('messages', id)
  const copy = messageId && (await findCopy(ctx, run._id, messageId))
  // A claimed message counts: the run reads it before the claim is acknowledged.
  const wasHandedOver = copy && (copy.status === 'claimed' || copy.handovers > 0)
  if (!messageId || !run.driver || !wasHandedOver) return undefined
  // Its driver may have lost the place since.
  return (await findMessage(ctx, await getMember(ctx, run.driver), messageId))?.message.attachments
}
