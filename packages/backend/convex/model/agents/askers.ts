import type { QueryCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'
import { grantedCredential } from '../functions/credentials'
import type { Callers } from '../functions/realms'
import { getMember } from '../members/members'
import { agentHoldsScope } from './heldScopes'
import type { Asker } from './tables'

export function askerOf({ caller, credential }: Callers['team']): Asker {
  return { memberId: caller._id, madeWith: credential.kind === 'agentKey' ? credential.key._id : undefined }
}

/** Whether they could ask for it now. */
export async function mayStillAsk(ctx: QueryCtx, { memberId, madeWith }: Asker, scope: Scope): Promise<boolean> {
  const { removedAt, agentId } = await getMember(ctx, memberId)
  if (removedAt !== undefined) return false
  if (madeWith) return (await grantedCredential(ctx, madeWith))?.key.scopes.includes(scope) ?? false
  return !agentId || agentHoldsScope(ctx, agentId, scope)
}
