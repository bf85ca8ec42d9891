import { type MachineLimits, minAccess } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { differs } from '../rows'
import { keepWorkWithin } from './lowering'

const USUAL_MOST_SLOTS = 16
const PROFILE_SPANS_MS = [0, DAY_MS, 7 * DAY_MS, 30 * DAY_MS]

type Settings = Pick<Doc<'machines'>, 'mostOpenAccess' | 'mostPermissiveMode' | 'slots' | 'longestProfileMs'>

export async function changeSetting(ctx: MutationCtx, machine: Doc<'machines'>, change: Partial<Settings>) {
  const { slots, longestProfileMs } = change
  if (Object.keys(change).length !== 1) {
    refuse('invalid', 'Pass exactly one of mostOpenAccess, mostPermissiveMode, slots and longestProfileMs.')
  }
  const mostSlots = Math.max(USUAL_MOST_SLOTS, machine.limits?.slots ?? 0)
  if (slots !== undefined && !(Number.isInteger(slots) && slots >= 0 && slots <= mostSlots)) {
    refuse('invalid', `Pass slots as a whole number from 0 to ${machine.limits?.slots ?? USUAL_MOST_SLOTS}.`)
  }
  if (longestProfileMs !== undefined && !PROFILE_SPANS_MS.includes(longestProfileMs)) {
    refuse('invalid', `Pass longestProfileMs as one of ${PROFILE_SPANS_MS.join(', ')}.`)
  }
  await applySettings(ctx, machine, { ...machine, ...change }, machine.limits)
}

/** A machine's first limits become its settings. Later ones only bring the settings down. */
export async function takeLimits(ctx: MutationCtx, machine: Doc<'machines'>, limits: MachineLimits): Promise<void> {
  await applySettings(ctx, machine, machine.limits ? machine : { ...machine, ...limits }, limits)
}

async function applySettings(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  wanted: Settings,
  limits: MachineLimits | undefined,
): Promise<void> {
  const ceiling = limits ?? wanted
  const fields = {
    limits,
    mostPermissiveMode: wanted.mostPermissiveMode,
    mostOpenAccess: minAccess(wanted.mostOpenAccess, ceiling.mostOpenAccess),
    slots: Math.min(wanted.slots, ceiling.slots),
    longestProfileMs: Math.min(wanted.longestProfileMs, ceiling.longestProfileMs),
  }
  if (!differs(machine, fields)) return
  await ctx.db.patch(machine._id, fields)
  await keepWorkWithin(ctx, { ...machine, ...fields }, machine)
}
