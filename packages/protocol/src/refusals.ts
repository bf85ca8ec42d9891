import type { ConvexClient } from 'convex/browser'
import type { FunctionArgs, FunctionReference, FunctionReturnType } from 'convex/server'
import { ConvexError } from 'convex/values'
import { isRecord } from './isRecord'

/** Asks the room to answer a refusal as a value: thrown there, each would count as an uncaught failure. */
export const ACCEPTS_REFUSALS = 'acceptsRefusals'

export type RefusalReason = { code: string; message: string }
export type Refusal = { refused: RefusalReason; thrown?: unknown }
export type ThrownRefusal = Refusal & { thrown: true }

export function isRefusal(value: unknown): value is Refusal {
  return isRecord(value) && isRefusalReason(value.refused)
}

export function isThrownRefusal(value: unknown): value is ThrownRefusal {
  return isRefusal(value) && value.thrown === true
}

export function refusalError({ refused }: Refusal): ConvexError<RefusalReason> {
  return new ConvexError({ code: refused.code, message: refused.message })
}

/** The code and sentence of a room error; nothing for any other failure. */
export function refusalReason(error: unknown): RefusalReason | undefined {
  return isRecord(error) && isRefusalReason(error.data) ? error.data : undefined
}

export function unwrapRefusal<T>(value: T | ThrownRefusal): T {
  if (isThrownRefusal(value)) throw refusalError(value)
  return value
}

export function withAcceptsRefusals<Args extends object>(args?: Args): Args & { acceptsRefusals: true } {
  return Object.assign({}, args, { [ACCEPTS_REFUSALS]: true } as const)
}

export function withoutAcceptsRefusals<Args extends object>(
  args: Args & { acceptsRefusals?: unknown },
): Omit<Args, typeof ACCEPTS_REFUSALS> {
  const { [ACCEPTS_REFUSALS]: _flag, ...rest } = args
  return rest
}

export function acceptingRefusals(client: Pick<ConvexClient, 'mutation' | 'onUpdate'>) {
  return {
    async mutation<Ref extends FunctionReference<'mutation'>>(
      ref: Ref,
      args: FunctionArgs<Ref>,
    ): Promise<FunctionReturnType<Ref>> {
      return unwrapRefusal(await client.mutation(ref, withAcceptsRefusals(args)))
    },

    onUpdate<Ref extends FunctionReference<'query'>>(
      ref: Ref,
      args: FunctionArgs<Ref>,
      onUpdate: (result: FunctionReturnType<Ref>) => void,
      onError?: (error: Error) => void,
    ): () => void {
      const onResult = (result: FunctionReturnType<Ref>) =>
        isThrownRefusal(result) ? onError?.(refusalError(result)) : onUpdate(result)
      return client.onUpdate(ref, withAcceptsRefusals(args), onResult, onError)
    },
  }
}

function isRefusalReason(value: unknown): value is RefusalReason {
  return isRecord(value) && typeof value.code === 'string' && typeof value.message === 'string'
}
