import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer as createPlainServer } from 'node:http'
import { createServer, get } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { CLIENT_ID, createAuthority } from './authority'
import { makeCertificate } from './certificate'

export type Issuer = Awaited<ReturnType<typeof startIssuer>>

/** A room inside the test's own process can't be made to trust a certificate: give it one without `https`. */
export async function startIssuer({ https = true } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'varlo-issuer-'))
  const { file, key, cert } = makeCertificate(folder)
  const server = (https ? createServer({ key, cert }) : createPlainServer()).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `${https ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
  const { behaviour, revoked, routes, connectorToken } = await createAuthority(url)

  server.on('request', async (request, response) => {
    const { pathname, search } = new URL(request.url ?? '', url)
    const fields = Object.fromEntries(new URLSearchParams(request.method === 'GET' ? search : await text(request)))
    const {
      status = 200,
      json,
      location,
    } = (await routes[`${request.method} ${pathname}`]?.(fields)) ?? { status: 404 }
    response.writeHead(status, location ? { location } : { 'content-type': 'application/json' })
    response.end(JSON.stringify(json))
  })

  return {
    url,
    behaviour,
    connectorToken,
    /** The kinds of the tokens revoked so far, in order. */
    revoked,
    /** For the room's environment. */
    roomSettings: { CLI_SIGN_IN_ISSUER: url, CLI_SIGN_IN_CLIENT_ID: CLIENT_ID, CONNECTOR_ISSUER: url },
    /** For the environment of every process that is to trust it. */
    trust: { NODE_EXTRA_CA_CERTS: file },

    /** Plays the browser as far as the issuer: gives the address that it is sent back to. */
    visit: (link: string) =>
      new Promise<URL>((resolve, reject) => {
        get(link, { ca: cert }, (response) => {
          const { location } = response.resume().headers
          if (location) resolve(new URL(location))
          else reject(new Error(`The issuer answered ${response.statusCode} to ${link}.`))
        }).on('error', reject)
      }),

    close() {
      server.close()
      server.closeAllConnections()
      rmSync(folder, { recursive: true })
    },
  }
}
