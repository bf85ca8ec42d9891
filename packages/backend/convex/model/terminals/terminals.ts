import { FIRST_TERMINAL_SIZE, type TerminalSize } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { findRow } from '../rows'
import { isPrivateTo } from '../runs/rights'
import { openViewer } from '../runs/viewer'
import type { SurfaceId } from '../surfaces/surface'

const MAX_GOING_TERMINALS = 1_000

/** The terminal of a run that is private to the caller is not found, for admins too. */
export async function requireTerminal(
  ctx: QueryCtx,
  caller: Doc<'members'>,
  terminalId: SurfaceId,
): Promise<Doc<'terminals'>> {
  const terminal = await findRow(ctx, 'terminals', terminalId)
  if (terminal?.teamId !== caller.teamId) return refuseNotFound()
  return (await isPrivateTo(openViewer(ctx, caller), terminal)) ? refuseNotFound() : terminal
}

/**
 * A terminal shared from the computer goes by the bridge's own name for it, all its life. A Vud tab
 * has the same one each time it is shared, so the newest counts.
 */
export async function findTerminalOn(ctx: QueryCtx, machineId: Id<'machines'>, ref: string) {
  const terminal = await findRow(ctx, 'terminals', ref)
  if (terminal?.machineId === machineId) return terminal
  return ctx.db
    .query('terminals')
    .withIndex('by_machine_localRef', (q) => q.eq('machineId', machineId).eq('localRef', ref))
    .order('desc')
    .first()
}

export function isOver(terminal: Doc<'terminals'>): boolean {
  return terminal.endedAt !== undefined
}

/** Those that are starting or live, newest first. */
export function goingTerminalsOn(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Doc<'terminals'>[]> {
  return ctx.db
    .query('terminals')
    .withIndex('by_machine_ended', (q) => q.eq('machineId', machineId).eq('endedAt', undefined))
    .order('desc')
    .take(MAX_GOING_TERMINALS)
}

export function goingTerminalsIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'terminals'>[]> {
  return ctx.db
    .query('terminals')
    .withIndex('by_team_ended', (q) => q.eq('teamId', teamId).eq('endedAt', undefined))
    .order('desc')
    .take(MAX_GOING_TERMINALS)
}

export async function screenOf(ctx: QueryCtx, terminalId: Id<'terminals'>): Promise<Doc<'terminalScreens'>> {
  const screen = await ctx.db
    .query('terminalScreens')
    .withIndex('by_terminal', (q) => q.eq('terminalId', terminalId))
    .first()
  if (!screen) throw new Error('A terminal has no screen.')
  return screen
}

/** What its program was last given. */
export async function sizeOf(ctx: QueryCtx, terminalId: Id<'terminals'>): Promise<TerminalSize> {
  return (await screenOf(ctx, terminalId)).size ?? FIRST_TERMINAL_SIZE
}
