import type { WithoutSystemFields } from 'convex/server'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { isBooting } from '../../lib/cloudRules'
import { MINUTE_MS } from '../../lib/durations'
import { askerOf, mayStillAsk } from '../agents/askers'
import { cloudOf } from '../cloudMachines/states'
import { requireName } from '../functions/checks'
import type { Callers } from '../functions/realms'
import { refuse } from '../functions/refuse'
import { accountableId } from '../members/memberRefs'
import { getMember, isAdmin } from '../members/members'
import { requireFreeName } from '../members/names'
import { getRow } from '../rows'
import { hashCode, newCode } from '../secrets'
import { requireRoomForMachine } from './machines'

// Installing a bridge on another computer comes before pairing it.
const CODE_LIFE_MS = 30 * MINUTE_MS
const SWEEP_BATCH = 1_000
const ADMINS_ONLY = 'Only admins can link team machines.'

export async function makePairingCode(
  ctx: MutationCtx & Callers['team'],
  args: { name: string; belongsToTeam?: boolean },
): Promise<{ code: string; expiresAt: number }> {
  const { caller: maker } = ctx
  const { memberId: madeBy, madeWith } = askerOf(ctx)
  const name = requireName(args.name, 'Enter a name for this machine.')
  if (args.belongsToTeam) {
    if (!(await isAdmin(ctx, maker))) refuse('forbidden', ADMINS_ONLY)
    await requireFreeName(ctx, { teamId: maker.teamId, name, bearer: 'machine' })
  }
  const ownerId = args.belongsToTeam ? undefined : accountableId(maker)
  return addCode(ctx, { teamId: maker.teamId, name, ownerId, madeBy, madeWith })
}

/** For a cloud machine's own bridge. */
export async function makeCodeFor(ctx: MutationCtx, { _id, teamId, name, linkedBy }: Doc<'machines'>): Promise<string> {
  return (await addCode(ctx, { teamId, name, madeBy: linkedBy, machineId: _id })).code
}

async function addCode(
  ctx: MutationCtx,
  fields: Omit<WithoutSystemFields<Doc<'pairingCodes'>>, 'codeHash' | 'expiresAt'>,
) {
  const code = newCode()
  const expiresAt = Date.now() + CODE_LIFE_MS
  await ctx.db.insert('pairingCodes', { ...fields, codeHash: hashCode(code), expiresAt })
  return { code, expiresAt }
}

export async function usePairingCode(ctx: MutationCtx, code: string) {
  const row = await ctx.db
    .query('pairingCodes')
    .withIndex('by_hash', (q) => q.eq('codeHash', hashCode(code)))
    .first()
  const waiting = row?.machineId && (await getRow(ctx, row.machineId))
  const cloud = waiting && (await cloudOf(ctx, waiting))
  if (!row || row.expiresAt <= Date.now() || (cloud && !isBooting(cloud.state))) {
    refuse('not_found', "That pairing code doesn't work. Codes work once and expire; make a new one.")
  }
  const maker = await getMember(ctx, row.madeBy)
  if (!waiting) await requireMayLink(ctx, maker, row)
  await ctx.db.delete(row._id)
  return { name: row.name, ownerId: row.ownerId, maker, waiting }
}

async function requireMayLink(ctx: MutationCtx, maker: Doc<'members'>, code: Doc<'pairingCodes'>) {
  const { ownerId, madeWith } = code
  if (maker.removedAt !== undefined) refuse('forbidden', 'Whoever made this code has left the team. Make a new one.')
  if (!(await mayStillAsk(ctx, { memberId: maker._id, madeWith }, 'machines.manage')))
    refuse('forbidden', `${maker.name}'s key can't link machines any more. Make a new code.`)
  if (!ownerId && !(await isAdmin(ctx, maker))) refuse('forbidden', ADMINS_ONLY)
  await requireRoomForMachine(ctx, maker.teamId)
}

export async function forgetExpiredCodes(ctx: MutationCtx): Promise<void> {
  const expired = await ctx.db
    .query('pairingCodes')
    .withIndex('by_expiresAt', (q) => q.lte('expiresAt', Date.now()))
    .take(SWEEP_BATCH)
  for (const row of expired) await ctx.db.delete(row._id)
}
