import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { RoomError } from '../RoomError'
import type { Json } from '../values/json'

export type FunctionKind = 'query' | 'mutation' | 'action'

/** Who calls, as JSON text: what `ctx.auth.getUserIdentity()` answers. */
export type Identity = string
export const NOBODY: Identity = 'null'

export interface Call {
  /** "module:function" */
  name: string
  args: Json
  identity: Identity
  /** Other functions and the scheduler may call internal functions; clients may not. */
  isFromRoom?: boolean
}

/** A function's failure as its caller learns of it. `data` is set when the function threw a `ConvexError`. */
export class FunctionError extends Error {
  constructor(
    message: string,
    readonly data?: Json,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function asFunctionError(thrown: unknown): FunctionError {
  if (thrown instanceof FunctionError) return thrown
  const message = messageOf(thrown)
  // As a room error, its sentence reaches the person whose change could not be stored.
  if (thrown instanceof RoomError) return new FunctionError(message, { code: 'internal', message }, { cause: thrown })
  const data = isRecord(thrown) && 'ConvexErrorSymbol' in thrown ? JSON.parse(String(thrown.data)) : undefined
  return new FunctionError(message, data, { cause: thrown })
}

/** A line for the log, unless the function only refused. */
export function describeFailure(name: string, thrown: unknown): string | undefined {
  const { cause, data, message } = asFunctionError(thrown)
  if (cause instanceof RoomError) return `${name} failed: ${message}`
  return data === undefined ? `${name} failed: ${cause instanceof Error ? cause.stack : message}` : undefined
}
