/*
 * Runs the signalling of calls over HTTP and WebSocket on sockets that are handed in through
 * accept; the HTTP server doesn't listen by itself. An upgrade request must pass the token check
 * and then mayHear before its WebSocket reaches the Call of that name. Plain requests get a proof,
 * a check of a token, or the removal of a participant. All calls share one MediaPort, which has to
 * be bound first, so instances come from the async open. Closing stops the token timer, then ends
 * the calls, then closes the port.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { json } from 'node:stream/consumers'
import { DisconnectReason } from '@livekit/protocol'
import { isRecord } from '@varlo/protocol/isRecord'
import { PROOF_HEADER, PROOF_PATH } from '@varlo/protocol/roomProof'
import { WebSocketServer } from 'ws'
import { MediaPort } from './media/MediaPort'
import type { CallKeys, Joiner } from './programMessages'
import { Call } from './signal/Call'
import { readJoinRequest } from './signal/joinRequest'
import { readGrant, signJoinToken } from './tokens'

const SIGNAL_PATH = '/rtc/v1'
const REMOVE_PATH = '/twirp/livekit.RoomService/RemoveParticipant'
// The first offer travels in the address.
const MAX_HEADER_BYTES = 64 * 1024
const MAX_MESSAGE_BYTES = 2 * 1024 * 1024
const NEW_TOKENS_EVERY_MS = 4 * 60_000

export interface CallServerOptions {
  keys: CallKeys
  /** Asked at each join: a token outlives the join that it was given for. */
  mayHear(joiner: Joiner): Promise<boolean>
  /** Answers a challenge as only the room can whose call server this is. */
  prove(challenge: string): Promise<string>
  /**
   * A wish only: if the port can't be bound, MediaPort takes a free one, and the mediaPort getter
   * tells which.
   */
  mediaPort?: number
}

export class CallServer {
  /**
   * An entry appears with the first admitted joiner and goes when the Call runs the callback that
   * callNamed gave it.
   */
  private readonly calls = new Map<string, Call>()
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES })
  /**
   * The limit counts the request line too, so Node's default of 16 KiB could refuse a join with a
   * long offer.
   */
  private readonly http = createServer({ maxHeaderSize: MAX_HEADER_BYTES })

  /**
   * A running interval keeps the Node process alive until close clears it.
   */
  private readonly renewing = setInterval(() => void this.renewTokens(), NEW_TOKENS_EVERY_MS)

  static async open(options: CallServerOptions): Promise<CallServer> {
    return new CallServer(options, await MediaPort.open(options.mediaPort))
  }

  private constructor(
    private readonly options: CallServerOptions,
    private readonly media: MediaPort,
  ) {
    this.http.on('request', (request, response) => {
      this.answer(request, response).catch(() => reply(response, 400, { code: 'malformed', msg: 'unreadable request' }))
    })
    this.http.on('upgrade', (request, socket, head) => {
      // After an upgrade Node leaves the socket to this listener, and an 'error' event without a
      // handler would be thrown.
      socket.on('error', () => socket.destroy())
      this.admit(request, socket, head).catch(() => socket.end('HTTP/1.1 400 Bad Request\r\n\r\n'))
    })
  }

  get mediaPort(): number {
    return this.media.port
  }

  accept(socket: Socket): void {
    // Node's HTTP server treats a socket from this event as one that it accepted itself.
    this.http.emit('connection', socket)
    socket.resume()
  }

  close(): void {
    clearInterval(this.renewing)
    // A call may delete itself from the map while it ends; iterating a Map allows that.
    for (const call of this.calls.values()) call.end()
    this.media.close()
  }

  private async admit(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { pathname, searchParams } = addressOf(request)
    if (pathname !== SIGNAL_PATH) return void socket.end('HTTP/1.1 404 Not Found\r\n\r\n')
    const joiner = await this.joinerOf(searchParams)
    if (!joiner) return void socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
    // Read before the upgrade, so that a request that throws here can still be answered with a
    // plain 400.
    const joinRequest = readJoinRequest(searchParams.get('join_request') ?? '')
    this.sockets.handleUpgrade(request, socket, head, (line) => {
      line.on('error', () => line.terminate())
      // The call is looked up only now, so a refused join doesn't leave an empty call behind.
      this.callNamed(joiner.callName).admit(joiner.identity, joinRequest, line)
    })
  }

  /**
   * Gives undefined both for a token that yields no call and identity and for a joiner whom
   * mayHear turns down. Callers can't tell these apart.
   */
  private async joinerOf(searchParams: URLSearchParams): Promise<Joiner | undefined> {
    const { keys, mayHear } = this.options
    const { callName, identity } = (await readGrant(searchParams.get('access_token') ?? '', keys)) ?? {}
    if (!callName || !identity) return undefined
    const joiner = { callName, identity }
    return (await mayHear(joiner)) ? joiner : undefined
  }

  private callNamed(name: string): Call {
    const call = this.calls.get(name) ?? new Call(name, this.media, () => this.calls.delete(name))
    this.calls.set(name, call)
    return call
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = addressOf(request)
    if (pathname === PROOF_PATH) {
      const proof = await this.options.prove(searchParams.get('challenge') ?? '')
      // The proof travels in a header, since a 204 has no body.
      return void response.writeHead(204, { [PROOF_HEADER]: proof }).end()
    }
    if (pathname === REMOVE_PATH && request.method === 'POST') return this.removeParticipant(request, response)
    // A page can't see why its WebSocket was refused, so the client asks here.
    response.setHeader('access-control-allow-origin', '*')
    if (pathname !== `${SIGNAL_PATH}/validate`) return reply(response, 404, { code: 'bad_route', msg: 'no such path' })
    // The same check as at a join, so mayHear is asked here as well.
    if (await this.joinerOf(searchParams)) response.end('success')
    else response.writeHead(401).end('invalid token')
  }

  private async removeParticipant(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const grant = await readGrant(request.headers.authorization?.replace(/^Bearer /, '') ?? '', this.options.keys)
    // The body is read only for an admin's token. For others wanted stays undefined and fails
    // isRecord below; a body that isn't JSON rejects, which the constructor's handler answers with
    // 400.
    const wanted = grant?.isAdmin ? await json(request) : undefined
    // An admin's token counts only for the call that it names.
    if (!grant || !isRecord(wanted) || wanted.room !== grant.callName) {
      return reply(response, 401, { code: 'unauthenticated', msg: 'permissions denied' })
    }
    const identity = String(wanted.identity)
    const participant = this.calls.get(grant.callName)?.participants.get(identity)
    if (!participant) return reply(response, 404, { code: 'not_found', msg: 'participant does not exist' })
    participant.end(DisconnectReason.PARTICIPANT_REMOVED)
    reply(response, 200, {})
  }

  private async renewTokens(): Promise<void> {
    // Each signature is awaited in turn while the maps stay live, so someone removed before their
    // turn is passed over.
    for (const [callName, { participants }] of this.calls) {
      for (const [identity, participant] of participants) {
        participant.send({
          case: 'refreshToken',
          value: await signJoinToken(this.options.keys, { callName, identity }),
        })
      }
    }
  }
}

function addressOf(request: IncomingMessage): URL {
  // request.url holds just path and query, and URL needs a base to parse them. The host isn't
  // used.
  return new URL(request.url ?? '', 'http://127.0.0.1')
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}
