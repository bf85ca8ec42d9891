import type { PropertyValidators } from 'convex/values'
import type { QueryCtx } from '../../_generated/server'
import { checkArguments } from './arguments'
import type { Credential } from './credentials'
import { admit, type Realm, type Rights } from './realms'

export type Arguments = Record<string, unknown>

/** One function of the room, as every way of calling it sees it. */
export interface RoomFunction extends Rights {
  kind: 'query' | 'mutation'
  realm: Realm
  description: string
  args: PropertyValidators
  help?: Record<string, string | undefined>
  unlisted?: true
  handler: (ctx: never, args: never) => unknown
}

export async function callFunction(
  ctx: QueryCtx,
  roomFunction: RoomFunction,
  credential: Credential,
  given: Arguments,
): Promise<unknown> {
  const { teamId, ...withoutTeam } = given
  const caller = await admit(ctx, roomFunction, credential, teamId)
  const args = roomFunction.realm === 'team' ? withoutTeam : given
  checkArguments(ctx.db, roomFunction.args, args)
  // The two checks above are what the wrappers' types promised the handler.
  return (await roomFunction.handler({ ...ctx, ...caller } as never, args as never)) ?? null
}
