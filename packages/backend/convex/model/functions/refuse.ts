import { refusalReason, type ThrownRefusal } from '@varlo/protocol/refusals'
import { ConvexError } from 'convex/values'
import type { QueryCtx } from '../../_generated/server'
import { notingWrites } from './writes'

export const REFUSAL_STATUS = {
  invalid: 400,
  unauthenticated: 401,
  forbidden: 403,
  not_found: 404,
  conflict: 409,
  no_free_slot: 409,
  warning_required: 409,
  too_large: 413,
}

export type RefusalCode = keyof typeof REFUSAL_STATUS

/** Ends the call, and undoes what it wrote. Refuse before the first write: after it this counts as a failure. */
export function refuse(code: RefusalCode, message: string): never {
  throw new ConvexError({ code, message })
}

/** Gives a refusal as a value, unless `work` has written something through its `ctx`: only a throw undoes that. */
export async function answeringRefusals<Ctx extends QueryCtx, Result>(
  given: Ctx,
  work: (ctx: Ctx) => Promise<Result>,
): Promise<Result | ThrownRefusal> {
  const { ctx, hasWritten } = notingWrites(given)
  try {
    return await work(ctx)
  } catch (error) {
    const refused = refusalReason(error)
    if (!refused || hasWritten()) throw error
    return { refused, thrown: true }
  }
}
