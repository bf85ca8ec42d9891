import type { RegisteredMutation, RegisteredQuery } from 'convex/server'
import type { ObjectType, PropertyValidators } from 'convex/values'
import type { Id } from '../../_generated/dataModel'
import { type MutationCtx, mutation, type QueryCtx, query } from '../../_generated/server'
import { checkArguments } from './arguments'
import { sessionCredential } from './credentials'
import { refuseWhatTheDatabaseDid } from './limits'
import type { Callers, Realm, Rights } from './realms'
import { answeringRefusals } from './refuse'
import { type Arguments, callFunction, type RoomFunction } from './roomFunction'

type Kind = RoomFunction['kind']
type Ctx = { query: QueryCtx; mutation: MutationCtx }

interface Handled<HandlerCtx, Fields extends PropertyValidators, Result> {
  args: Fields
  handler: (ctx: HandlerCtx, args: ObjectType<Fields>) => Result
}

interface Described<Fields> {
  /** Its first sentence stands in the lists of `varlo`: at most 140 characters. */
  description: string
  /** What `--help` says of single arguments. */
  help?: { [Name in keyof Fields]?: string }
  /** Left out of the catalogue, yet callable by name. */
  unlisted?: true
}

type Registered<K extends Kind, Args extends Arguments, Result> = K extends 'query'
  ? RegisteredQuery<'public', Args & { acceptsRefusals?: boolean }, Result>
  : RegisteredMutation<'public', Args & { acceptsRefusals?: boolean }, Result>

type RightsIn<R extends Realm> = R extends 'team'
  ? Rights
  : R extends 'pair'
    ? { only?: 'people' }
    : Pick<Rights, 'toAgents'>
type TeamIn<R extends Realm> = R extends 'team' ? { teamId?: Id<'teams'> } : unknown

export const teamQuery = wrapperFor('query', 'team')
export const teamMutation = wrapperFor('mutation', 'team')
export const accountQuery = wrapperFor('query', 'account')
export const accountMutation = wrapperFor('mutation', 'account')
export const pairQuery = wrapperFor('query', 'pair')
export const pairMutation = wrapperFor('mutation', 'pair')
export const runQuery = wrapperFor('query', 'run')
export const runMutation = wrapperFor('mutation', 'run')

/** For functions outside the registry, whose handlers find their caller themselves. */
export const openQuery = openWrapperFor('query')
export const openMutation = openWrapperFor('mutation')

function wrapperFor<K extends Kind, R extends Realm>(kind: K, realm: R) {
  return <Fields extends PropertyValidators, Result>(
    definition: Handled<Ctx[K] & Callers[R], Fields, Result> & Described<NoInfer<Fields>> & RightsIn<R>,
  ) => {
    const roomFunction: RoomFunction = { scope: realm === 'pair' ? 'pairs.join' : 'none', ...definition, kind, realm }
    const registered = register(kind, async (ctx, args) =>
      callFunction(ctx, roomFunction, await sessionCredential(ctx), args),
    )
    return Object.assign(registered, { roomFunction }) as unknown as Registered<
      K,
      ObjectType<Fields> & TeamIn<R>,
      Result
    >
  }
}

function openWrapperFor<K extends Kind>(kind: K) {
  return <Fields extends PropertyValidators, Result>({ args: fields, handler }: Handled<Ctx[K], Fields, Result>) =>
    register(kind, async (ctx, args) => {
      checkArguments(ctx.db, fields, args)
      return handler(ctx as Ctx[K], args as ObjectType<Fields>)
    }) as Registered<K, ObjectType<Fields>, Result>
}

function register(kind: Kind, run: (ctx: QueryCtx, args: Arguments) => Promise<unknown>) {
  const handler = (ctx: QueryCtx, { acceptsRefusals, ...args }: Arguments) =>
    (acceptsRefusals === true ? answeringRefusals(ctx, (ctx) => run(ctx, args)) : run(ctx, args)).catch(
      refuseWhatTheDatabaseDid,
    )
  return kind === 'query' ? query({ handler }) : mutation({ handler })
}
