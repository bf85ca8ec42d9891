import { isThrownRefusal, unwrapRefusal, withAcceptsRefusals, withoutAcceptsRefusals } from '@varlo/protocol'
import type { OptimisticLocalStore } from 'convex/browser'
import { ConvexReactClient, type MutationOptions, type Watch, type WatchQueryOptions } from 'convex/react'
import type { ArgsAndOptions, FunctionArgs, FunctionReturnType } from 'convex/server'

type AnyQuery = Parameters<ConvexReactClient['watchQuery']>[0]
type AnyMutation = Parameters<ConvexReactClient['mutation']>[0]

/**
 * The window's one backend client. It asks the room to answer refusals as values and throws them again here,
 * so that every hook and boundary above it works as if the room had thrown.
 */
export class ZeroVizizuZuzude extends ConvexReactClient {
  override watchQuery<Query extends AnyQuery>(
    query: Query,
    ...[args, options]: ArgsAndOptions<Query, WatchQueryOptions>
  ): Watch<FunctionReturnType<Query>> {
    const watch = super.watchQuery<AnyQuery>(query, withAcceptsRefusals(args), options)
    return { ...watch, localQueryResult: () => unwrapRefusal(watch.localQueryResult()) }
  }

  override async mutation<Mutation extends AnyMutation>(
    mutation: Mutation,
    ...[args, options]: ArgsAndOptions<Mutation, MutationOptions<FunctionArgs<Mutation>>>
  ): Promise<FunctionReturnType<Mutation>> {
    const update = options?.optimisticUpdate
    const answer = await super.mutation<AnyMutation>(mutation, withAcceptsRefusals(args), {
      ...options,
      optimisticUpdate: update && ((store) => update(acceptingStore(store), args ?? {})),
    })
    return unwrapRefusal(answer)
  }
}

/** The local store under the arguments that the caller wrote: every stored query was subscribed with the flag. */
function acceptingStore(store: OptimisticLocalStore): OptimisticLocalStore {
  return {
    getQuery: (query, ...[args]) => unlessRefused(store.getQuery<AnyQuery>(query, withAcceptsRefusals(args))),
    getAllQueries: (query) =>
      store.getAllQueries<AnyQuery>(query).map(({ args, value }) => ({
        args: withoutAcceptsRefusals(args),
        value: unlessRefused(value),
      })),
    setQuery: (query, args, value) => store.setQuery<AnyQuery>(query, withAcceptsRefusals(args), value),
  }
}

function unlessRefused<Value>(value: Value): Value | undefined {
  return isThrownRefusal(value) ? undefined : value
}
