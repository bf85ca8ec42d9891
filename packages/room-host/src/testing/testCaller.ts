import { refusalReason, unwrapRefusal, withAcceptsRefusals } from '@varlo/protocol/refusals'
import {
  type FunctionArgs,
  type FunctionReference,
  type FunctionReturnType,
  type FunctionType,
  getFunctionName,
  type OptionalRestArgs,
} from 'convex/server'
import { ConvexError, convexToJson, jsonToConvex, type Value } from 'convex/values'
import { Watcher } from '../engine/watcher'
import { asFunctionError, type FunctionKind, type Identity, NOBODY } from '../functions/call'
import type { Room } from '../room'
import type { Json } from '../values/json'

type Visibility = 'public' | 'internal'

type CallOf<Kind extends FunctionType, Reach extends Visibility> = <Ref extends FunctionReference<Kind, Reach>>(
  ref: Ref,
  ...args: OptionalRestArgs<Ref>
) => Promise<FunctionReturnType<Ref>>

/** When a call resolves, every watch is up to date and the mutations that it scheduled for now have run. */
export interface TestCaller<Reach extends Visibility = 'public'> {
  query: CallOf<'query', Reach>
  mutation: CallOf<'mutation', Reach>
  action: CallOf<'action', Reach>
  /** Resolves with the first result. */
  watch<Ref extends FunctionReference<'query'>>(
    ref: Ref,
    args: FunctionArgs<Ref>,
  ): Promise<TestWatch<FunctionReturnType<Ref>>>
}

export interface TestWatch<Result> {
  /** The newest result. Throws when the query failed last. */
  readonly value: Result
  /** Every result so far, the oldest first. One that didn't change isn't repeated. */
  readonly values: Result[]
  stop(): void
}

interface TestCallerOptions {
  identity: Identity
  isFromRoom: boolean
  takesRefusals: boolean
}

/** With `takesRefusals` it calls as our clients do: what was written before a refusal as a value stays. */
export function testCaller(
  room: Room,
  { identity = NOBODY, isFromRoom = false, takesRefusals = false }: Partial<TestCallerOptions>,
): TestCaller<Visibility> {
  const argsOf = (args: Value = {}) => convexToJson(takesRefusals ? withAcceptsRefusals(Object(args)) : args)
  const callOf =
    (kind: FunctionKind) =>
    async (ref: FunctionReference<FunctionType, Visibility>, ...[args]: (Value | undefined)[]) => {
      const call = { name: getFunctionName(ref), args: argsOf(args), identity, isFromRoom }
      try {
        const result = await room.call(kind, call).catch((thrown) => {
          const failure = asClientError(thrown)
          throw takesRefusals && kind === 'mutation' ? unlessRefusedLate(call.name, failure) : failure
        })
        return parseResult(result)
      } finally {
        await settled(room)
      }
    }
  return {
    query: callOf('query'),
    mutation: callOf('mutation'),
    action: callOf('action'),
    watch: (ref, args) => watch(room, identity, getFunctionName(ref), argsOf(args)),
  }
}

export async function settled(room: Room): Promise<void> {
  await room.scheduler.idle()
  await room.engine.idle()
}

export function asClientError(thrown: unknown): Error {
  const error = asFunctionError(thrown)
  if (error.data !== undefined) return new ConvexError(jsonToConvex(error.data))
  return error.cause instanceof Error ? error.cause : error
}

/** A refusal is thrown to a caller who takes them as values only when something was written before it. */
function unlessRefusedLate(name: string, failure: Error): Error {
  const refusal = refusalReason(failure)
  return refusal ? new Error(`${name} wrote before it refused: "${refusal.message}" Refuse first.`) : failure
}

async function watch<Result>(room: Room, identity: Identity, name: string, args: Json): Promise<TestWatch<Result>> {
  const values: Result[] = []
  let newest: () => Result
  const watcher = new Watcher(room.engine, ({ updates }) => {
    for (const { result } of updates) {
      newest = () => {
        if (typeof result !== 'string') throw asClientError(result)
        return parseResult(result)
      }
      try {
        values.push(newest())
      } catch {
        // `value` throws it.
      }
    }
  })
  watcher.setIdentity(identity)
  watcher.add(0, { name, args, journal: null })
  watcher.awaitUpdate()
  await settled(room)
  return {
    get value() {
      return newest()
    },
    values,
    stop: () => watcher.close(),
  }
}

// The generated types of the function are all that is known of its result.
function parseResult(json: string): never {
  return unwrapRefusal(jsonToConvex(JSON.parse(json))) as never
}
