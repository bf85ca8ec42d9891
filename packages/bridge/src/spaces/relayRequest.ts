import { request as httpRequest, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { CLIENT_CREDENTIALS, type GatewayRoute, type Resolved } from './gatewayRoute'
import { mediaTicketsIn } from './mediaTickets'

const HOP_BY_HOP = ['connection', 'keep-alive', 'proxy-authenticate', 'proxy-authorization', 'te', 'trailer']
const DROPPED = [...HOP_BY_HOP, 'transfer-encoding', 'upgrade', ...CLIENT_CREDENTIALS]
const OPEN_MEDIA = 'cua.env.v1.StreamService/OpenMedia'
const OPEN_MEDIA_LIMIT = 65_536
const UNCOMPRESSED = { 'accept-encoding': 'identity', 'grpc-accept-encoding': 'identity' }

export function relayRequest({ route, upstream, path }: Resolved, request: IncomingMessage, response: ServerResponse) {
  route.track(response)
  const opensMedia = path === OPEN_MEDIA
  const headers = {
    ...without(request.headers, DROPPED),
    // Node sends the body of a GET bare, and the daemon would read it as a further request with any ticket it likes.
    ...(request.headers['transfer-encoding'] && { 'transfer-encoding': 'chunked' }),
    ...(opensMedia && UNCOMPRESSED),
    ...route.credentials,
  }
  const fail = () => response.writableEnded || answerPlainly(response, 502, "The Space didn't answer.")
  const send = upstream.protocol === 'https:' ? httpsRequest : httpRequest
  const asked = send(upstream, { method: request.method, headers }, (answer) => {
    answer.on('error', fail)
    // Node reads a status that it throws at when writing it, and whoever drives a Space may be answering here.
    if ((answer.statusCode ?? 0) < 100) {
      fail()
      return answer.destroy()
    }
    if (opensMedia) return relayOpenMedia(route, answer, response)
    answer.pipe(response.writeHead(answer.statusCode ?? 502, without(answer.headers, [...DROPPED, 'set-cookie'])))
  })
  asked.on('error', fail)
  response.on('close', () => response.writableFinished || asked.destroy())
  request.pipe(asked)
}

export function answerPlainly(response: ServerResponse, status: number, text: string): void {
  if (!response.headersSent) response.writeHead(status, { 'content-type': 'text/plain' })
  response.end(text)
}

function relayOpenMedia(route: GatewayRoute, answer: IncomingMessage, response: ServerResponse): void {
  const chunks: Buffer[] = []
  let bytes = 0
  answer.on('data', (chunk: Buffer) => {
    bytes += chunk.length
    if (bytes <= OPEN_MEDIA_LIMIT) chunks.push(chunk)
  })
  answer.on('end', () => {
    if (bytes > OPEN_MEDIA_LIMIT) return answerPlainly(response, 502, "The Space's answer was too large.")
    const body = Buffer.concat(chunks)
    for (const ticket of mediaTicketsIn(body, answer.headers['content-type'])) route.mediaTickets.add(ticket)
    const headers = without(answer.headers, [...DROPPED, 'set-cookie', 'content-length'])
    response.writeHead(answer.statusCode ?? 502, headers).end(body)
  })
}

function without(headers: IncomingHttpHeaders, names: string[]): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)))
}
