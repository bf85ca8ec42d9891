import { isRecord } from '@varlo/protocol/isRecord'
import { internal } from '../../_generated/api'
import { catalogue, type Registry } from '../call/catalogue'
import { refuse } from '../call/refuse'
import { SIGN_IN_PREFIX } from '../people/signIns'
import { accepted, bearerOf, jsonRoute, readJsonBody } from './answers'

export function callRoute(registry: Registry) {
  return jsonRoute(async (ctx, request) => {
    const key = bearerOf(request)
    const { fn, args = {} } = await readJsonBody(request)
    if (typeof fn !== 'string' || !isRecord(args)) refuse('invalid', 'Send fn as a text and args as an object.')
    if (key.startsWith(SIGN_IN_PREFIX)) await ctx.runMutation(internal.keyCalls.noteUse, { key })
    const call = { key, fn, argsJson: JSON.stringify(args) }
    const answer =
      registry.get(fn)?.kind === 'mutation'
        ? await ctx.runMutation(internal.keyCalls.write, call)
        : await ctx.runQuery(internal.keyCalls.read, call)
    return { ok: true, result: accepted(answer) }
  })
}

export function catalogueRoute(registry: Registry) {
  return jsonRoute(async (ctx, request) => {
    accepted(await ctx.runQuery(internal.keyCalls.checkKey, { key: bearerOf(request) }))
    return { functions: catalogue(registry) }
  })
}
