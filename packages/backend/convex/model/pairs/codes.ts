import type { Refusal } from '@varlo/protocol/refusals'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { readCode } from '../../lib/pairCodes'
import { accountableFor } from '../members/members'
import { getRow } from '../rows'
import { hmac, secretBytes } from '../secrets'
import { CODE_WORDS } from './codeWords'
import { seatParty } from './joining'
import { type Party, requireLive } from './seats'

const CODE_LIFE_MS = 10 * MINUTE_MS
const MAX_WRONG_CODES = 10
const WRONG_CODES_SPAN_MS = 10 * MINUTE_MS

export async function makeCode(ctx: MutationCtx, pair: Doc<'pairs'>): Promise<{ code: string; expiresAt: number }> {
  requireLive(pair)
  const random = new DataView(secretBytes().buffer)
  const half = (at: number) =>
    `${CODE_WORDS[random.getUint16(at) % CODE_WORDS.length]}-${String(random.getUint32(at + 2) % 10_000).padStart(4, '0')}`
  const code = `${half(0)}-${half(6)}`
  const expiresAt = Date.now() + CODE_LIFE_MS
  await ctx.db.insert('pairCodes', { pairId: pair._id, hash: hashCode(code), expiresAt })
  return { code, expiresAt }
}

/** A wrong code is refused by a plain value: a refusal that is thrown would undo the count of wrong codes. */
export async function joinPair(
  ctx: MutationCtx,
  party: Party,
  typed: string,
): Promise<{ pairId: Id<'pairs'> } | Refusal> {
  // Counted by person, so that neither a new run nor a new agent brings new tries.
  const caller = await personWhoTries(ctx, party)
  const tries = await ctx.db
    .query('pairTries')
    .withIndex('by_caller', (q) => q.eq('caller', caller))
    .first()
  const minutesLeft = Math.ceil(((tries?.blockedUntil ?? 0) - Date.now()) / MINUTE_MS)
  if (minutesLeft > 0) return blocked(`${minutesLeft} more ${minutesLeft === 1 ? 'minute' : 'minutes'}`)

  const code = await ctx.db
    .query('pairCodes')
    .withIndex('by_hash', (q) => q.eq('hash', hashCode(readCode(typed))))
    .first()
  const works = code && code.expiresAt > Date.now() && (await getRow(ctx, code.pairId)).endedAt === undefined
  if (!works) return countWrongCode(ctx, caller, tries)
  await seatParty(ctx, party, code.pairId)
  await ctx.db.delete(code._id)
  return { pairId: code.pairId }
}

async function personWhoTries(ctx: MutationCtx, party: Party): Promise<string> {
  if (party.kind !== 'agent') return party.person._id
  return (await accountableFor(ctx, party.member)).personId ?? party.member._id
}

async function countWrongCode(ctx: MutationCtx, caller: string, tries: Doc<'pairTries'> | null): Promise<Refusal> {
  const now = Date.now()
  const recent = tries && now - tries.since < WRONG_CODES_SPAN_MS ? tries : { count: 0, since: now }
  const count = recent.count + 1
  const blockedUntil = count >= MAX_WRONG_CODES ? now + WRONG_CODES_SPAN_MS : undefined
  const fields = { caller, count, since: recent.since, blockedUntil }
  if (tries) await ctx.db.replace(tries._id, fields)
  else await ctx.db.insert('pairTries', fields)
  if (blockedUntil) return blocked(`${WRONG_CODES_SPAN_MS / MINUTE_MS} minutes`)
  const message = "That pair code doesn't work. It may be mistyped, already used, or more than 10 minutes old."
  return { refused: { code: 'not_found', message } }
}

/** The window reads the number out of this sentence. */
function blocked(span: string): Refusal {
  return { refused: { code: 'forbidden', message: `Too many wrong codes. You can't join a Pair for ${span}.` } }
}

/** Keyed, since a code is short enough to be found from its plain hash. */
function hashCode(code: string): string {
  return hmac('pairCodes', code)
}
