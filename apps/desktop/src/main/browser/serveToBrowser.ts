import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import type { Launch } from '../launch'
import { pagePolicy } from '../pages/appCsp'
import { pageFile } from '../pages/pageFiles'
import { Gate } from '../requests/gate'
import { localSignInOffer } from '../requests/signInOffers'
import { buildSurfaces, type Outcome, outcomeOf, readCall, type Surfaces } from '../shell/surfaces'
import { RoomSignIn } from '../signIn/localSignIn'
import { Admission, isFromOwnPage } from './admission'

const HOST = '127.0.0.1'
const CALL_PATH = '/call'
const NOT_ADMITTED = 'This address has been used, or has no code. Run `npm start` again for a new one.'

interface Site {
  launch: Launch
  admission: Admission
  gate: Gate
  policy: string
}

/** Serves the window's pages, with sign-in but without the desktop interface. Answers the address to open. */
export async function serveToBrowser(launch: Launch, dataFolder: string): Promise<string> {
  const signIn = BUILT_IN_ROOM_URL ? undefined : new RoomSignIn(dataFolder)
  const policy = `${await pagePolicy(signIn && (() => signIn.room()))}; frame-ancestors 'none'`
  const server = createServer()
  const port = await listenOnKeptPort(server, join(dataFolder, 'browser-port'))
  const gate = new Gate(signIn ? { varloSignIn: localSignInOffer(signIn) } : {})
  const site = { launch, admission: new Admission(port), gate, policy }
  server.on('request', (request, response) => {
    respond(site, request)
      .then((answer) => send(answer, response))
      .catch(() => response.writeHead(400).end())
  })
  return `http://${HOST}:${port}/?code=${site.admission.code}`
}

/** A browser keeps a page's storage by port, so the same one is taken again while it is free. */
async function listenOnKeptPort(server: Server, portFile: string): Promise<number> {
  const listen = async (port: number) => once(server.listen(port, HOST), 'listening')
  const kept = Number(await readFile(portFile, 'utf8').catch(() => '0'))
  await listen(kept).catch(() => listen(0))
  const address = server.address()
  const port = typeof address === 'object' && address ? address.port : kept
  if (!kept) await replaceFile(portFile, String(port)).catch(() => {})
  return port
}

async function respond(site: Site, request: IncomingMessage): Promise<Response> {
  const { launch, admission, gate, policy } = site
  const address = new URL(request.url ?? '/', `http://${HOST}`)
  const code = address.searchParams.get('code')
  const cookie = code && admission.redeem(code)
  if (cookie) return new Response(null, { status: 303, headers: { location: launch.startPath, 'set-cookie': cookie } })
  if (!admission.admits(request.headers)) return new Response(NOT_ADMITTED, { status: 403 })

  if (request.method === 'POST' && address.pathname === CALL_PATH) {
    const call = readCall(await json(request)) ?? { channel: '', args: [] }
    return Response.json(await outcomeOf(() => gate.answer({ ...call, fromAppWindow: isFromOwnPage(request.headers) })))
  }
  const file = await pageFile(launch, address, { 'content-security-policy': policy })
  if (!file.headers.get('content-type')?.startsWith('text/html')) return file
  const script = `<script>(${publish})(${JSON.stringify(gate.surfaces())}, '${CALL_PATH}', ${buildSurfaces})</script>`
  return new Response(
    (await file.text()).replace(/<script|$/, (next) => script + next),
    file,
  )
}

async function send(answer: Response, response: ServerResponse): Promise<void> {
  const body = Buffer.from(await answer.arrayBuffer())
  response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(body)
}

/** Sent to the page as text: it must use nothing from outside its own body. */
function publish(surfaces: Surfaces, callPath: string, build: typeof buildSurfaces): void {
  const request = (channel: string, args: unknown[]) =>
    fetch(callPath, { method: 'POST', body: JSON.stringify({ channel, args }) })
      .then((response) => response.json() as Promise<Outcome>)
      .catch(() => ({ error: 'The app has stopped. Run `npm start` again, and open the address that it prints.' }))
  Object.assign(globalThis, Object.fromEntries(build(surfaces, { request, note() {}, onPush() {} })))
}
