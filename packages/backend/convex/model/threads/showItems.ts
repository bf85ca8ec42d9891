import { type ThreadItem, ZOZU_MESSAGE_PREFIX } from '@varlo/protocol'
import type { PaginationOptions, PaginationResult } from 'convex/server'
import type { Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { HOUR_MS } from '../../lib/durations'
import { fileUrl } from '../http/fileLinks'
import { type MemberRef, memberReader } from '../members/memberRefs'
import type { Attachment } from '../messages/tables'
import { messagesOfClaim } from '../runs/claims'
import { itemsBetween } from './items'
import { findSentMessage } from './messages'
import type { Thread } from './threads'

const CLAIM_PREFIX = `${ZOZU_MESSAGE_PREFIX}run:`

export type SentFile = Pick<Attachment, 'name' | 'kind' | 'size'> & { url?: string }

/** A user message without `sentBy` was typed in T3 Code. */
export type ShownItem = ThreadItem & { sentBy?: MemberRef; suggestedBy?: MemberRef; zozuFiles?: SentFile[] }

/** Newest first. */
export async function itemsPage(
  ctx: QueryCtx,
  { runId, wholeFrom = -Infinity }: Thread,
  paginationOpts: PaginationOptions,
): Promise<PaginationResult<ShownItem>> {
  const memberRef = memberReader(ctx)
  // The range stays the same as older items come, or the cursors of the pages that a reader holds would lapse.
  const result = await itemsBetween(ctx, runId).order('desc').paginate(paginationOpts)
  const rows = result.page.filter(({ order }) => order >= wholeFrom)
  const shown = rows.map(async ({ item }): Promise<ShownItem> => {
    const sent = await findSentMessage(ctx, runId, item.messageRef)
    const sender = sent?.by ?? (await senderOfClaim(ctx, runId, item.messageRef))
    return {
      ...item,
      sentBy: sender && (await memberRef(sender)),
      suggestedBy: sent?.suggestedBy && (await memberRef(sent.suggestedBy)),
      zozuFiles: sent?.attachments?.map(showFile),
    }
  })
  return { ...result, page: await Promise.all(shown), isDone: result.isDone || rows.length < result.page.length }
}

async function senderOfClaim(ctx: QueryCtx, runId: Id<'runs'>, messageRef = '') {
  const claimId =
    messageRef.startsWith(CLAIM_PREFIX) && ctx.db.normalizeId('runClaims', messageRef.slice(CLAIM_PREFIX.length))
  const [first, ...others] = claimId ? await messagesOfClaim(ctx, claimId) : []
  return first?.runId === runId && others.every(({ from }) => from === first.from) ? first.from : undefined
}

/** The address changes only on the hour, so that a picture isn't fetched again with every new item. */
function showFile(file: Attachment): SentFile {
  const { name, kind, size } = file
  const expiresAt = (Math.floor(Date.now() / HOUR_MS) + 2) * HOUR_MS
  return { name, kind, size, url: kind === 'image' ? fileUrl(file, { expiresAt }) : undefined }
}
