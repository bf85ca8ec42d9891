import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MAX_MEMBERS } from '../members/members'
import type { SurfaceId } from './surface'

// Three beats of an open view.
const GONE_AFTER_MS = 45_000

export async function recordWatching(ctx: MutationCtx, memberId: Id<'members'>, surface: SurfaceId) {
  const at = Date.now()
  const watcher = await findWatcher(ctx, memberId, surface)
  const beat = watcher && (await findBeat(ctx, watcher._id))
  if (beat) return ctx.db.patch(beat._id, { at })
  const watcherId = await ctx.db.insert('watchers', { surface, memberId })
  await ctx.db.insert('watchBeats', { watcherId, at })
  await checkLater(ctx, watcherId, at)
}

export async function stopWatching(ctx: MutationCtx, memberId: Id<'members'>, surface: SurfaceId): Promise<void> {
  const watcher = await findWatcher(ctx, memberId, surface)
  if (watcher) await dropWatcher(ctx, watcher._id)
}

/** Gives the watcher's row when they have left. */
export async function checkWatching(ctx: MutationCtx, watcherId: Id<'watchers'>): Promise<Doc<'watchers'> | undefined> {
  const beat = await findBeat(ctx, watcherId)
  if (!beat) return undefined
  if (Date.now() < beat.at + GONE_AFTER_MS) return void (await checkLater(ctx, watcherId, beat.at))
  const watcher = await ctx.db.get(watcherId)
  await dropWatcher(ctx, watcherId)
  return watcher ?? undefined
}

export function watchersOf(ctx: QueryCtx, surface: SurfaceId): Promise<Doc<'watchers'>[]> {
  return ctx.db
    .query('watchers')
    .withIndex('by_surface', (q) => q.eq('surface', surface))
    .take(MAX_MEMBERS)
}

export async function dropWatchers(ctx: MutationCtx, surface: SurfaceId): Promise<void> {
  for (const watcher of await watchersOf(ctx, surface)) await dropWatcher(ctx, watcher._id)
}

async function dropWatcher(ctx: MutationCtx, watcherId: Id<'watchers'>): Promise<void> {
  const beat = await findBeat(ctx, watcherId)
  if (beat) await ctx.db.delete(beat._id)
  await ctx.db.delete(watcherId)
}

async function checkLater(ctx: MutationCtx, watcherId: Id<'watchers'>, beatAt: number): Promise<void> {
  await ctx.scheduler.runAt(beatAt + GONE_AFTER_MS, internal.terminals.checkWatcher, { watcherId })
}

function findWatcher(ctx: QueryCtx, memberId: Id<'members'>, surface: SurfaceId) {
  return ctx.db
    .query('watchers')
    .withIndex('by_member_surface', (q) => q.eq('memberId', memberId).eq('surface', surface))
    .first()
}

function findBeat(ctx: QueryCtx, watcherId: Id<'watchers'>) {
  return ctx.db
    .query('watchBeats')
    .withIndex('by_watcher', (q) => q.eq('watcherId', watcherId))
    .first()
}
