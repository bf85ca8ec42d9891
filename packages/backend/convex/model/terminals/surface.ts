import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { keepWithinMachine } from '../surfaces/access'
import type { Surface, SurfaceId } from '../surfaces/surface'
import { requireTerminal } from './terminals'
import { withdrawBarred } from './withdrawing'

export function terminalSurface(terminal: Doc<'terminals'>): Surface {
  const terminalId = terminal._id
  return {
    ...terminal,
    noun: 'terminal',
    // The driver stands here as well as on the run, so that the list of terminals doesn't wake with run states.
    save: (ctx, fields) =>
      ctx.db.patch(terminalId, { ...fields, ...('driver' in fields && { hasChangedHands: true }) }),
    driverMessage: (driver) => ({ type: 'driver_changed', terminalId, driver }),
    accessMessage: (access) => ({ type: 'change_access', terminalId, access }),
  }
}

export async function requireTerminalSurface(ctx: QueryCtx & { caller: Doc<'members'> }, terminalId: SurfaceId) {
  return terminalSurface(await requireTerminal(ctx, ctx.caller, terminalId))
}

export async function keepTerminalWithin(ctx: MutationCtx, machine: Doc<'machines'>, { terminalId }: Doc<'runs'>) {
  const terminal = terminalId && (await getRow(ctx, terminalId))
  if (!terminal || (await withdrawBarred(ctx, machine, terminal))) return
  await keepWithinMachine(ctx, terminalSurface(terminal), machine)
}
