import { isRecord } from '@varlo/protocol/isRecord'
import { FILE_PATH, UPLOAD_PATH } from '../files'
import { asFunctionError, type FunctionKind, type Identity, NOBODY } from '../functions/call'
import type { EnvironmentChanges, Room } from '../room'
import { receiveUpload, sendFile } from './fileRoutes'
import { credential, failureResponse, HttpRefusal, readJson, requireOwner } from './http'
import { readArguments } from './messages'

const FUNCTION_FAILED = 560
const KINDS: FunctionKind[] = ['query', 'mutation', 'action']
const JSON_TYPE = { 'content-type': 'application/json' }

/** Everything but the WebSocket on the client port. Any origin may ask: no answer depends on a cookie. */
export async function answerClient(room: Room, request: Request): Promise<Response> {
  const response = await route(room, request).catch((error) => failureResponse(room, request, error))
  response.headers.set('access-control-allow-origin', '*')
  return response
}

async function route(room: Room, request: Request): Promise<Response> {
  const { method } = request
  const { pathname } = new URL(request.url)
  const kind = KINDS.find((one) => pathname === `/api/${one}`)
  if (method === 'OPTIONS') return preflight(request)
  if (method === 'POST' && kind) return callFunction(room, kind, request)
  if (method === 'POST' && pathname === UPLOAD_PATH) return receiveUpload(room, request)
  if (method === 'POST' && pathname === '/api/update_environment_variables') return changeEnvironment(room, request)
  if ((method === 'GET' || method === 'HEAD') && pathname.startsWith(FILE_PATH)) return sendFile(room, request)
  throw new HttpRefusal(404, 'not_found', 'The room has nothing at this address.')
}

function preflight(request: Request): Response {
  const headers = {
    'access-control-allow-methods': 'GET, POST',
    'access-control-allow-headers': request.headers.get('access-control-request-headers') ?? '*',
    'access-control-max-age': '86400',
  }
  return new Response(null, { status: 204, headers })
}

async function callFunction(room: Room, kind: FunctionKind, request: Request): Promise<Response> {
  const identity = await identify(room, request)
  const body = await readJson(request)
  const args = isRecord(body) ? readArguments(body.args) : undefined
  if (!isRecord(body) || typeof body.path !== 'string' || !args) {
    throw new HttpRefusal(400, 'invalid', "Pass the function's `path` and its `args`.")
  }
  try {
    const value = await room.call(kind, { name: body.path, args, identity })
    return new Response(`{"status":"success","value":${value}}`, { headers: JSON_TYPE })
  } catch (error) {
    room.logFailure(body.path, error)
    const { message, data } = asFunctionError(error)
    return Response.json({ status: 'error', errorMessage: message, errorData: data }, { status: FUNCTION_FAILED })
  }
}

async function identify(room: Room, request: Request): Promise<Identity> {
  const token = credential(request, 'Bearer')
  if (token === undefined) return NOBODY
  const signedIn = await room.signIn.verify(token)
  if (!signedIn) throw new HttpRefusal(401, 'unauthenticated', 'This session is not valid: sign in again.')
  return signedIn.identity
}

async function changeEnvironment(room: Room, request: Request): Promise<Response> {
  requireOwner(room, request, 'Convex')
  const changes = readChanges(await readJson(request))
  const builtIn = Object.keys(changes).find((name) => Object.hasOwn(room.builtInEnvironment, name))
  if (builtIn) throw new HttpRefusal(400, 'invalid', `The room on this computer sets ${builtIn} itself.`)
  await room.changeEnvironment(changes)
  return Response.json({})
}

function readChanges(body: unknown): EnvironmentChanges {
  const changes: unknown[] = isRecord(body) && Array.isArray(body.changes) ? body.changes : [undefined]
  const entries = changes.map((change) => {
    const { name, value = null } = isRecord(change) ? change : {}
    if (typeof name === 'string' && /^[A-Za-z]\w*$/.test(name) && (value === null || typeof value === 'string')) {
      return [name, value] as const
    }
    throw new HttpRefusal(400, 'invalid', 'Pass `changes`, each with a `name` of letters, digits and _, and a `value`.')
  })
  return Object.fromEntries(entries)
}
