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
import { commandsOffer } from '../requests/commandRequests'
import { Gate } from '../requests/gate'
import { localSignInOffer } from '../requests/signInOffers'
import { outcomeOf, readCall } from '../shell/surfaces'
import { RoomSignIn } from '../signIn/localSignIn'
import { Admission } from './admission'
import { CALLS, enterScript, NEW_ADDRESS, offerScript } from './pageScripts'

const HOST = '127.0.0.1'
const NOT_ADMITTED = `This address has been used, or has no code. ${NEW_ADDRESS}`

interface Site {
  launch: Launch
  admission: Admission
  gate: Gate
  signIn: RoomSignIn | undefined
}

/** Serves the window's pages, with sign-in and commands to type, but without the desktop interface. Answers the address to open. */
export async function serveToBrowser(launch: Launch, dataFolder: string): Promise<string> {
  const signIn = BUILT_IN_ROOM_URL ? undefined : new RoomSignIn(dataFolder)
  await signIn?.start()
  const server = createServer()
  const port = await listenOnKeptPort(server, join(dataFolder, 'browser-port'))
  const gate = new Gate({
    varloCommands: commandsOffer(launch),
    ...(signIn && { varloSignIn: localSignInOffer(signIn) }),
  })
  const site = { launch, admission: new Admission(port), gate, signIn }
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
  const { launch, admission, gate, signIn } = site
  const address = new URL(request.url ?? '/', `http://${HOST}`)
  const code = address.searchParams.get('code')
  const cookie = code && admission.redeem(code)
  if (cookie) {
    const headers = { 'content-type': 'text/html', 'cache-control': 'no-store', 'set-cookie': cookie }
    return new Response(`<script>${enterScript(admission.pass, launch.startPath)}</script>`, { headers })
  }
  if (!admission.opensPages(request.headers)) return new Response(NOT_ADMITTED, { status: 403 })

  if (request.method === 'POST' && address.pathname === CALLS.path) {
    const call = readCall(await json(request)) ?? { channel: '', args: [] }
    const fromAppWindow = admission.mayCall(request.headers)
    const outcome = await outcomeOf(() => gate.answer({ ...call, fromAppWindow }))
    return Response.json(outcome, { headers: fromAppWindow ? { [CALLS.appHeader]: admission.pass.app } : {} })
  }
  const policy = `${await pagePolicy(signIn)}; frame-ancestors 'none'`
  const file = await pageFile(launch, address, { 'content-security-policy': policy })
  if (!file.headers.get('content-type')?.startsWith('text/html')) return file
  const script = `<script>${offerScript(gate.surfaces())}</script>`
  return new Response(
    (await file.text()).replace(/<script|$/, (next) => script + next),
    file,
  )
}

async function send(answer: Response, response: ServerResponse): Promise<void> {
  const body = Buffer.from(await answer.arrayBuffer())
  response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(body)
}
