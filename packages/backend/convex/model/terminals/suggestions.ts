import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../call/refuse'
import { requireDriver } from './control'
import { isOver, requireTerminal } from './terminals'

const MAX_SUGGESTIONS = 100
const MAX_COMMAND_LENGTH = 10_000

export async function addSuggestion(
  ctx: MutationCtx,
  member: Doc<'members'>,
  terminal: Doc<'terminals'>,
  command: string,
): Promise<void> {
  if (isOver(terminal)) refuse('conflict', 'It has ended.')
  if (terminal.driver === member._id) refuse('conflict', "You're in control. Type it yourself.")
  if (terminal.access === 'watch') refuse('forbidden', 'Suggestions require Suggest access or higher.')
  requireCommand(command)
  // The driver sends what they read: a hidden line break or escape would type something else.
  if (/[\u0000-\u001f\u007f-\u009f]/.test(command)) {
    refuse('invalid', 'Suggest one line, without tabs or control characters.')
  }
  if ((await suggestionsOf(ctx, terminal._id)).length >= MAX_SUGGESTIONS) {
    refuse('conflict', `${MAX_SUGGESTIONS} suggestions wait already.`)
  }
  await ctx.db.insert('suggestions', { surface: terminal._id, from: member._id, text: command, at: Date.now() })
}

export function requireCommand(command: string): string {
  if (!command.trim()) refuse('invalid', 'Enter a command.')
  if (command.length > MAX_COMMAND_LENGTH) refuse('invalid', `Use at most ${MAX_COMMAND_LENGTH} characters.`)
  return command
}

/** Only the driver sends or dismisses one. */
export async function requireDriversSuggestion(ctx: QueryCtx, member: Doc<'members'>, suggestionId: Id<'suggestions'>) {
  const suggestion = (await ctx.db.get(suggestionId)) ?? refuse('not_found', 'That suggestion is gone.')
  const terminal = await requireTerminal(ctx, member, suggestion.surface)
  await requireDriver(ctx, member, terminal)
  return { suggestion, terminal }
}

export function suggestionsOf(ctx: QueryCtx, surface: Id<'terminals'>): Promise<Doc<'suggestions'>[]> {
  return ctx.db
    .query('suggestions')
    .withIndex('by_surface', (q) => q.eq('surface', surface))
    .take(MAX_SUGGESTIONS)
}

/** Everyone's, or only one member's. */
export async function dropSuggestions(ctx: MutationCtx, surface: Id<'terminals'>, from?: Id<'members'>) {
  for (const suggestion of await suggestionsOf(ctx, surface)) {
    if (!from || suggestion.from === from) await ctx.db.delete(suggestion._id)
  }
}
