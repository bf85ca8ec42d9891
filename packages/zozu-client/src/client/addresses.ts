import { ZozuApiError } from '../errors'

export const LOOPBACK_HOSTS = new Set(['127.0.0.1', '[::1]', 'localhost'])

const HOSTED_SITE_DOMAIN = '.convex.site'
const HOSTED_CLIENT_DOMAIN = '.convex.cloud'

export function requireSecureUrl(address: string): void {
  if (!URL.canParse(address)) throw new ZozuApiError('invalid', 0, `Not a URL: "${address}".`)
  const { protocol, hostname, origin } = new URL(address)
  if (protocol === 'https:' || protocol === 'wss:') return
  if ((protocol === 'http:' || protocol === 'ws:') && LOOPBACK_HOSTS.has(hostname)) return
  throw new ZozuApiError(
    'insecure_url',
    0,
    `${origin} isn't HTTPS, so a sign-in or key sent there could be read on the network. ` +
      "Use the deployment's https:// address (plain http:// works only for 127.0.0.1, ::1 or localhost).",
  )
}

/** Where a deployment takes live watches. One on this computer serves its site one port above that. */
export function clientUrlFor(siteUrl: string): string {
  return otherAddress(siteUrl, HOSTED_SITE_DOMAIN, HOSTED_CLIENT_DOMAIN, -1)
}

export function siteUrlFor(clientUrl: string): string {
  return otherAddress(clientUrl, HOSTED_CLIENT_DOMAIN, HOSTED_SITE_DOMAIN, 1)
}

export function sameOrigin(first: string, second: string): boolean {
  if (!URL.canParse(first) || !URL.canParse(second)) return false
  const [one, other] = [new URL(first), new URL(second)]
  return one.protocol === other.protocol && one.host === other.host
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, '')
}

function otherAddress(address: string, domain: string, otherDomain: string, portStep: number): string {
  const url = new URL(address)
  if (url.hostname.endsWith(domain)) url.hostname = url.hostname.slice(0, -domain.length) + otherDomain
  else if (url.port) url.port = String(Number(url.port) + portStep)
  return withoutTrailingSlashes(url.href)
}
