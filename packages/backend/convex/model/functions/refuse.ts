import { refusalReason, type ThrownRefusal } from '@varlo/protocol/refusals'
import { ConvexError } from 'convex/values'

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

/** Ends the call. A mutation keeps what it wrote before this, so refuse before the first write. */
export function refuse(code: RefusalCode, message: string): never {
  throw new ConvexError({ code, message })
}

export async function answeringRefusals<Result>(work: () => Promise<Result>): Promise<Result | ThrownRefusal> {
  try {
    return await work()
  } catch (error) {
    const refused = refusalReason(error)
    if (!refused) throw error
    return { refused, thrown: true }
  }
}
