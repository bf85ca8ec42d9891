import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { updateReach } from '../agents/reach'
import { lastUseOf, noteSignInUse, SIGN_IN_PREFIX, SIGN_IN_USE_STEP_MS, workingSignIn } from '../people/signIns'
import { AGENT_KEY_PREFIX, agentCredential, type Bearer } from './credentials'

/**
 * From when on `noteUse` has something to write, if ever. Whoever only reads asks this first: on a hosted room each write
 * costs, and most calls have nothing new to tell.
 */
export async function useNoteDueAt(ctx: QueryCtx, key: Bearer): Promise<number | undefined> {
  if (await unusedAgentKey(ctx, key)) return 0
  const signIn = await signInOf(ctx, key)
  return signIn ? ((await lastUseOf(ctx, signIn._id))?.lastUsedAt ?? 0) + SIGN_IN_USE_STEP_MS : undefined
}

export async function noteUse(ctx: MutationCtx, key: Bearer): Promise<void> {
  const signIn = await signInOf(ctx, key)
  if (signIn) return noteSignInUse(ctx, signIn._id)
  const unused = await unusedAgentKey(ctx, key)
  if (!unused) return
  // Its first call tells that the agent has the key, so from then on messages can wait for it.
  await ctx.db.patch(unused.key._id, { usedAt: Date.now() })
  await updateReach(ctx, unused.memberId)
}

async function signInOf(ctx: QueryCtx, key: Bearer): Promise<Doc<'signIns'> | null> {
  return typeof key === 'string' && key.startsWith(SIGN_IN_PREFIX) ? workingSignIn(ctx, key) : null
}

async function unusedAgentKey(ctx: QueryCtx, secret: Bearer) {
  if (typeof secret !== 'string' || !secret.startsWith(AGENT_KEY_PREFIX)) return undefined
  const credential = await agentCredential(ctx, secret)
  const keyId = credential && ctx.db.normalizeId('agentKeys', credential.key._id)
  const key = keyId && (await ctx.db.get(keyId))
  return key && key.usedAt === undefined ? { key, memberId: credential.member._id } : undefined
}
