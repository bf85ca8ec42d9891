import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { addMachine } from '../machines/machines'
import { usePairingCode } from '../machines/pairingCodes'
import { hashSecret, newSecret } from '../secrets'
import { clearInbox, queueToBridge } from './inbox'

const TOKEN_PREFIX = 'vrb_'

/** The bridge saves every field of this as its pairing. */
export interface NewPairing {
  token: string
  machineId: Id<'machines'>
  teamId: Id<'teams'>
  belongsTo: Id<'members'> | null
  linkedBy: Id<'members'>
}

export async function pairBridge(
  ctx: MutationCtx,
  { code, hostname, os }: { code: string; hostname: string; os: string },
): Promise<NewPairing> {
  const { name, ownerId, maker, waiting } = await usePairingCode(ctx, code)
  const {
    _id: machineId,
    teamId,
    linkedBy,
  } = waiting ?? (await addMachine(ctx, maker, { name, ownerId, hostname, os }))
  if (waiting) await forgetPairing(ctx, machineId)
  const token = newSecret(TOKEN_PREFIX)
  await ctx.db.insert('pairings', { machineId, teamId, tokenHash: hashSecret(token), state: 'live' })
  return { token, machineId, teamId, belongsTo: ownerId ?? null, linkedBy }
}

export async function requirePairing(ctx: QueryCtx, token: string): Promise<Doc<'pairings'>> {
  const pairing = await ctx.db
    .query('pairings')
    .withIndex('by_tokenHash', (q) => q.eq('tokenHash', hashSecret(token)))
    .first()
  return pairing ?? refuse('unauthenticated', "This machine isn't linked to the room any more. Pair it again.")
}

export async function requireLivePairing(ctx: QueryCtx, token: string): Promise<Doc<'pairings'>> {
  const pairing = await requirePairing(ctx, token)
  return pairing.state === 'live' ? pairing : refuse('forbidden', 'This machine was unlinked from the room.')
}

/** The token works on until the bridge has read this: refused earlier, it would stop before deleting its profiles. */
export async function beginUnlinking(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  const pairing = await pairingOf(ctx, machine._id)
  if (!pairing) return
  await clearInbox(ctx, machine._id)
  await queueToBridge(ctx, machine, { type: 'unlink' })
  await ctx.db.patch(pairing._id, { state: 'unlinking' })
}

export async function acknowledge(ctx: MutationCtx, pairing: Doc<'pairings'>, upToSeq: number): Promise<void> {
  const handled = await clearInbox(ctx, pairing.machineId, upToSeq)
  if (handled.some((message) => message.type === 'unlink')) await ctx.db.delete(pairing._id)
}

/** For a bridge that is gone for good, and will read nothing more. */
export async function forgetPairing(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  const pairing = await pairingOf(ctx, machineId)
  if (pairing) await ctx.db.delete(pairing._id)
}

function pairingOf(ctx: QueryCtx, machineId: Id<'machines'>) {
  return ctx.db
    .query('pairings')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
}
