import { cutWhole } from '@varlo/protocol/cutWhole'
import { onOneLine } from '@varlo/protocol/hiddenCharacters'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS, MINUTE_MS } from '../../lib/durations'
import { endJoinsOfSignIn } from '../joined/ending'
import { getRow } from '../rows'
import { hashSecret, newSecret, SHOWN_PREFIX_LENGTH } from '../secrets'

export const SIGN_IN_PREFIX = 'vrs_'

/** Noting each call would cost more than the minute is worth. */
export const SIGN_IN_USE_STEP_MS = MINUTE_MS

const SIGN_IN_LIFE_MS = 30 * DAY_MS
const MAX_SIGN_IN_NAME_LENGTH = 120

export interface MadeSignIn {
  token: string
  person: { name: string; email?: string }
  signInId: Id<'signIns'>
  expiresAt: number
}

export async function makeSignIn(ctx: MutationCtx, personId: Id<'people'>, name: string): Promise<MadeSignIn> {
  const person = await getRow(ctx, personId)
  const token = newSecret(SIGN_IN_PREFIX)
  const createdAt = Date.now()
  const expiresAt = createdAt + SIGN_IN_LIFE_MS
  const signInId = await ctx.db.insert('signIns', {
    personId,
    name: cutWhole(onOneLine(name), MAX_SIGN_IN_NAME_LENGTH) || 'Command line',
    tokenHash: hashSecret(token),
    prefix: token.slice(0, SHOWN_PREFIX_LENGTH),
    createdAt,
    expiresAt,
  })
  // Watches never wake by the clock: only a write ends those made with this sign-in.
  await ctx.scheduler.runAt(expiresAt, internal.people.expireSignIn, { signInId })
  return { token, person: { name: person.name, email: person.email }, signInId, expiresAt }
}

export async function workingSignIn(ctx: QueryCtx, token: string): Promise<Doc<'signIns'> | null> {
  const signIn = await ctx.db
    .query('signIns')
    .withIndex('by_tokenHash', (q) => q.eq('tokenHash', hashSecret(token)))
    .first()
  return signIn && signIn.revokedAt === undefined ? signIn : null
}

/** Answers how many joined runs ended with it. */
export async function endSignIn(ctx: MutationCtx, signIn: Doc<'signIns'>): Promise<number> {
  if (signIn.revokedAt !== undefined) return 0
  await ctx.db.patch(signIn._id, { revokedAt: Date.now() })
  return endJoinsOfSignIn(ctx, signIn)
}

export function lastUseOf(ctx: QueryCtx, signInId: Id<'signIns'>): Promise<Doc<'signInUses'> | null> {
  return ctx.db
    .query('signInUses')
    .withIndex('by_signIn', (q) => q.eq('signInId', signInId))
    .first()
}

export async function noteSignInUse(ctx: MutationCtx, signInId: Id<'signIns'>): Promise<void> {
  const lastUsedAt = Date.now()
  const use = await lastUseOf(ctx, signInId)
  if (!use) await ctx.db.insert('signInUses', { signInId, lastUsedAt })
  else if (lastUsedAt - use.lastUsedAt >= SIGN_IN_USE_STEP_MS) await ctx.db.patch(use._id, { lastUsedAt })
}
