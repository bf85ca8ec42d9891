import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'

export const POST_KEY_LIFE_MS = DAY_MS
const MAX_KEY_LENGTH = 512

export const KEY_HELP = 'A second post with the same key within 24 hours makes nothing and answers as the first.'

/** What each key makes, or for a reply to a run, the run that took it. */
type Posted = 'messages' | 'pairMessages' | 'threadMessages' | 'comments' | 'runs'

/** What this caller has made with this key already. */
export async function postedBefore<Table extends Posted>(
  ctx: QueryCtx,
  table: Table,
  caller: string,
  key: string | undefined,
): Promise<Id<Table> | null> {
  if (key === undefined) return null
  if (key === '' || key.length > MAX_KEY_LENGTH) {
    refuse('invalid', `Pass idempotencyKey as 1 to ${MAX_KEY_LENGTH} characters.`)
  }
  const used = await ctx.db
    .query('postKeys')
    .withIndex('by_caller_key', (q) => q.eq('caller', caller).eq('key', key))
    .order('desc')
    .first()
  return used && Date.now() - used.at < POST_KEY_LIFE_MS ? ctx.db.normalizeId(table, used.messageId) : null
}

export async function notePosted(ctx: MutationCtx, caller: string, key: string | undefined, messageId: string) {
  if (key !== undefined) await ctx.db.insert('postKeys', { caller, key, messageId, at: Date.now() })
}

interface Posting<Table extends Posted> {
  table: Table
  caller: string
  key: string | undefined
}

/** Posts unless this caller has done so with this key, and gives what came of it. */
export async function postOnce<Table extends Posted>(
  ctx: MutationCtx,
  { table, caller, key }: Posting<Table>,
  post: () => Promise<Id<Table>>,
): Promise<Id<Table>> {
  const earlier = await postedBefore(ctx, table, caller, key)
  if (earlier) return earlier
  const posted = await post()
  await notePosted(ctx, caller, key, posted)
  return posted
}
