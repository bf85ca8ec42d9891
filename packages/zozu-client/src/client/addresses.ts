import { ZozuApiError } from '../errors'

export { clientUrlFor, siteUrlFor } from '@varlo/protocol/roomAddresses'

export const LOOPBACK_HOSTS = new Set(['127.0.0.1', '[::1]', 'localhost'])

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

export function sameOrigin(first: string, second: string): boolean {
  if (!URL.canParse(first) || !URL.canParse(second)) return false
  const [one, other] = [new URL(first), new URL(second)]
  return one.protocol === other.protocol && one.host === other.host
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, '')
}
