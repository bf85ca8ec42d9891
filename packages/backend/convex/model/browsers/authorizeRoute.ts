/*
 * Answers the service's webhook with the bearer and the viewer's ticket as evidence, and leaves
 * the decision to the `admit` mutation.
 */
import { isRecord } from '@varlo/protocol/isRecord'
import { internal } from '../../_generated/api'
import { bearerOf, jsonRoute, readJsonBody } from '../http/answers'

const MAX_ID_LENGTH = 200

/** The service asks here about each viewer who connects. */
export const authorizeRoute = jsonRoute(async (ctx, request): Promise<{ authorized: boolean }> => {
  const bearer = bearerOf(request)
  const { user_id: serviceUserId, userdata } = await readJsonBody(request)
  const ticket = isRecord(userdata) ? userdata.ticket : undefined
  // `userdata` comes from outside in any shape; a missing, non-string or overlong id is refused
  // without running a mutation.
  if (!isId(ticket) || !isId(serviceUserId)) return { authorized: false }
  return { authorized: await ctx.runMutation(internal.browserJobs.admit, { bearer, ticket, serviceUserId }) }
})

function isId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ID_LENGTH
}
