import type { ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

const REQUEST_TARGET = /^\/v\/([\w-]{16,64})(\/[^?#]*)?(\?[^#]*)?$/
const BAD_SEGMENT = /^\.{0,2}$|[\\@]|%(2e|2f|5c|40|00)/i
const CALL = /^cua\.env\.v1\.[A-Za-z]+\/[A-Za-z]+$/

/** Whatever a client sends under these names is dropped: a route acts with its own ticket alone. */
export const CLIENT_CREDENTIALS = ['host', 'cookie', 'authorization', 'x-cua-env-authorization']

/** One open view. */
export class GatewayRoute {
  readonly target: URL
  readonly mediaTickets = new Set<string>()
  private readonly flowing = new Set<Duplex | ServerResponse>()

  constructor(
    daemonUrl: string,
    public ticket: string | undefined,
  ) {
    const { origin, pathname } = new URL(daemonUrl)
    this.target = new URL(origin + pathname.replace(/\/?$/, '/'))
  }

  get credentials(): Record<string, string> {
    return this.ticket ? { 'x-cua-env-authorization': `Bearer ${this.ticket}` } : {}
  }

  /** Answers rather than their connections: a viewer's next request may use the same one, and for another view. */
  track(stream: Duplex | ServerResponse): void {
    this.flowing.add(stream)
    stream.once('close', () => this.flowing.delete(stream))
  }

  cut(): void {
    for (const stream of this.flowing) stream.destroy()
  }
}

export type Resolved = { route: GatewayRoute; upstream: URL; path: string }
type Request = { url?: string; method?: string }

/** The address at the daemon is made anew from checked segments, so that no request can leave its route. */
export function resolve(routes: Map<string, GatewayRoute>, request: Request, isUpgrade: boolean): Resolved | 400 | 404 {
  const [, key = '', asked = '/', query = ''] = REQUEST_TARGET.exec(request.url ?? '') ?? []
  const route = routes.get(key)
  if (!route) return 404
  const segments = asked.split('/').slice(1, asked.endsWith('/') ? -1 : undefined)
  if (segments.some((segment) => BAD_SEGMENT.test(segment))) return 400
  const path = segments.join('/')
  if (!methodsFor(path, isUpgrade).includes(request.method ?? '')) return 404

  const upstream = new URL(route.target)
  upstream.pathname = route.target.pathname + asked.slice(1)
  upstream.search = query
  const staysInside = upstream.origin === route.target.origin && upstream.pathname.startsWith(route.target.pathname)
  return staysInside ? { route, upstream, path } : 400
}

function methodsFor(path: string, isUpgrade: boolean): string[] {
  if (isUpgrade) return path === 'media' ? ['GET'] : []
  if (`${path}/`.startsWith('viewer/')) return ['GET', 'HEAD']
  return CALL.test(path) ? ['POST', 'OPTIONS'] : []
}
