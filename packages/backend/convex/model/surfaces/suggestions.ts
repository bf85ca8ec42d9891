import { findHidden } from '@varlo/protocol/hiddenCharacters'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { memberRef } from '../members/memberRefs'
import type { Surface, SurfaceId } from './surface'

const MAX_SUGGESTIONS = 100

export async function requireMaySuggest(
  ctx: QueryCtx,
  member: Doc<'members'>,
  surface: Pick<Surface, '_id' | 'endedAt' | 'driver' | 'access'>,
): Promise<void> {
  if (surface.endedAt !== undefined) refuse('conflict', 'It has ended.')
  if (surface.driver === member._id) refuse('conflict', "You're in control. Type it yourself.")
  if (surface.access === 'watch') refuse('forbidden', 'Suggestions require Suggest access or higher.')
  if ((await suggestionsOf(ctx, surface._id)).length >= MAX_SUGGESTIONS) {
    refuse('conflict', `${MAX_SUGGESTIONS} suggestions wait already.`)
  }
}

/** Whoever is in control sends what they read, so it must hold nothing that they can't see. */
export async function addSuggestion(ctx: MutationCtx, member: Doc<'members'>, surface: SurfaceId, text: string) {
  const hidden = findHidden(text)
  if (hidden) refuse('invalid', `Leave out the hidden character ${hidden}: nobody could see it before they send this.`)
  await ctx.db.insert('suggestions', { surface, from: member._id, text, at: Date.now() })
}

export async function requireSuggestion(ctx: QueryCtx, suggestionId: Id<'suggestions'>): Promise<Doc<'suggestions'>> {
  return (await ctx.db.get(suggestionId)) ?? refuse('not_found', 'That suggestion is gone.')
}

export async function showSuggestions(ctx: QueryCtx, surface: SurfaceId) {
  const waiting = await suggestionsOf(ctx, surface)
  return Promise.all(
    waiting.map(async ({ _id, from, text }) => ({ suggestionId: _id, from: await memberRef(ctx, from), text })),
  )
}

/** Everyone's, or only one member's. */
export async function dropSuggestions(ctx: MutationCtx, surface: SurfaceId, from?: Id<'members'>) {
  for (const suggestion of await suggestionsOf(ctx, surface)) {
    if (!from || suggestion.from === from) await ctx.db.delete(suggestion._id)
  }
}

function suggestionsOf(ctx: QueryCtx, surface: SurfaceId): Promise<Doc<'suggestions'>[]> {
  return ctx.db
    .query('suggestions')
    .withIndex('by_surface', (q) => q.eq('surface', surface))
    .take(MAX_SUGGESTIONS)
}
