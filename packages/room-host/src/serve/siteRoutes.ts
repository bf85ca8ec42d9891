/*
 * Answers the requests to the room's site port. `route` picks a case by method and path: the POST
 * cases pass `requireOwner` before their body is read, and what matches no case falls to
 * `runRoute`, which needs no sign-in. Refusals are thrown, and since `route` is async,
 * `answerSite` catches them all as rejections and makes responses of them. What outlives the start
 * of an answer is the hold of `holdStill`, which ends with its stream.
 */
import { existsSync } from 'node:fs'
import { hostname } from 'node:os'
import { isRecord } from '@varlo/protocol/isRecord'
import { NOBODY } from '../functions/call'
import { HAS_FILES_HEADER, HOLD_STILL_PATH } from '../local/backup'
import { type FolderSwap, readSwap, SWAP_PATH } from '../local/folderSwap'
import type { Room } from '../room'
import { type Person, readPerson, tokenIdentifierOf } from '../signIn'
import { credential, failureResponse, HttpRefusal, readBody, readJson, requireOwner } from './http'

// Meanwhile the database's log grows with every change.
const MAX_HOLD_MS = 2 * 60 * 60_000
const COMMAND_LINE_SIGN_IN = 'people:issueSignIn'

/** `signInName` is what to call a command line's sign-in. */
type SignInWish = { person: Person; signInName?: string }

/** The site port: the functions' own HTTP routes, and the local sign-in. */
export function answerSite(room: Room, request: Request): Promise<Response> {
  return route(room, request).catch((error) => failureResponse(room, request, error))
}

async function route(room: Room, request: Request): Promise<Response> {
  // The match is exact and leaves out the query: `POST /local/sign-in?x=1` is a sign-in, while a
  // GET of that path goes on to `runRoute`.
  switch (`${request.method} ${new URL(request.url).pathname}`) {
    case 'GET /.well-known/jwks.json':
      return Response.json(room.signIn.publishedKeys())
    case 'POST /local/sign-in':
      return Response.json({ token: await room.signIn.issueToken((await ownersWish(room, request)).person) })
    case 'POST /local/command-line-sign-in':
      return signInCommandLine(room, await ownersWish(room, request))
    case `POST ${HOLD_STILL_PATH}`:
      requireOwner(room, request, 'Bearer')
      return holdStill(room)
    case `POST ${SWAP_PATH}`:
      requireOwner(room, request, 'Bearer')
      return swapFolder(room, readSwap(await readJson(request)))
    default:
      return runRoute(room, request)
  }
}

function swapFolder({ options }: Room, swap: FolderSwap | undefined): Response {
  // Whoever asks twice, since the host may end before its answer is out, has its wish by then.
  if (!swap || !existsSync(swap.next) || !options.swapFolder) {
    throw new HttpRefusal(400, 'invalid', 'Name the next folder, and a place for this.')
  }
  options.swapFolder(swap)
  return Response.json({})
}

/** The answer has no end of its own: whoever copies the data closes the connection. */
async function holdStill(room: Room): Promise<Response> {
  // Read before the hold begins: were it to fail afterwards, nobody would call `letGo`.
  const hasFiles = await room.engine.read((transaction) => room.files.areStored(transaction))
  const letGo = await room.holdStill()
  let timer: NodeJS.Timeout
  // Runs once, by the time limit or by the reader's cancel: clearing the timer keeps it from
  // closing a cancelled stream, and a closed stream no longer calls `cancel`.
  const end = () => {
    clearTimeout(timer)
    letGo()
  }
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(new TextEncoder().encode('held\n'))
      timer = setTimeout(() => {
        end()
        controller.close()
      }, MAX_HOLD_MS)
    },
    cancel: end,
  })
  return new Response(body, { headers: { [HAS_FILES_HEADER]: `${hasFiles}` } })
}

async function ownersWish(room: Room, request: Request): Promise<SignInWish> {
  requireOwner(room, request, 'Bearer')
  const wish = await readJson(request)
  const person = readPerson(wish)
  if (!person) throw new HttpRefusal(400, 'invalid', 'Give a name and an e-mail address.')
  return { person, signInName: isRecord(wish) && typeof wish.signInName === 'string' ? wish.signInName : undefined }
}

async function signInCommandLine(room: Room, { person, signInName = hostname() }: SignInWish): Promise<Response> {
  const { name, email } = person
  const args = { authId: tokenIdentifierOf(person), name, email: email.toLowerCase(), signInName }
  const result = await room.call('mutation', { name: COMMAND_LINE_SIGN_IN, args, identity: NOBODY, isFromRoom: true })
  return Response.json({ token: JSON.parse(result).token })
}

async function runRoute(room: Room, request: Request): Promise<Response> {
  // A bearer that is no session token may be a key that the route checks itself.
  const token = credential(request, 'Bearer')
  // A token that fails `verify` isn't refused: the route runs as `NOBODY` and still finds the
  // header in its request.
  const signedIn = token === undefined ? undefined : await room.signIn.verify(token)
  const { url, method, headers } = request
  // A body can be read only once, so the route gets a new request around the bytes that `readBody`
  // took.
  const whole = request.body ? new Request(url, { method, headers, body: await readBody(request) }) : request
  const response = await room.actions.route(whole, signedIn?.identity ?? NOBODY)
  return response ?? new Response('No matching routes found', { status: 404 })
}
