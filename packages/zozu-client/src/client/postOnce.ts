import { randomUUID } from 'node:crypto'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { hasCode } from '../errors'
import { realClock } from '../waits/clock'
import { askUntilReached } from '../waits/reaching'
import type { PropertySchema } from './catalogue'
import type { Args, ZozuClient } from './zozuClient'

// A room that is put back or started anew is away for a few seconds.
const PATIENCE_MS = 20_000
const CUT_OFF = ['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']

/** Calls any function of the room; what takes a key is made once. */
export function callOnce(
  client: ZozuClient,
  { name, properties }: { name: string; properties: Map<string, PropertySchema> },
  args: Args,
) {
  if (!properties.has('idempotencyKey') || args.idempotencyKey !== undefined) return client.callWithNote(name, args)
  return postOnce((idempotencyKey) => client.callWithNote(name, { ...args, idempotencyKey }))
}

/**
 * A post that met the room's end may have arrived, so it is made again, under the same key: the room then makes it once.
 * One that never left fails at once. The key belongs to this one text, and so to this one call.
 */
export async function postOnce<Answer>(post: (idempotencyKey: string) => Promise<Answer>): Promise<Answer> {
  const key = randomUUID()
  try {
    return await post(key)
  } catch (error) {
    if (!wasCutOff(error)) throw error
    return askUntilReached(() => post(key), { deadline: Date.now() + PATIENCE_MS, clock: realClock })
  }
}

function wasCutOff(error: unknown): boolean {
  if (!hasCode(error, 'network_error') || !(error.cause instanceof Error)) return false
  return [error.cause, error.cause.cause].some((reason) => CUT_OFF.includes(systemErrorCode(reason) ?? ''))
}
