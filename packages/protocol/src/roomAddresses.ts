import { BUILT_IN_ROOM_URL, BUILT_IN_SITE_URL } from './buildSettings'

const HOSTED_SITE_DOMAIN = '.convex.site'
const HOSTED_CLIENT_DOMAIN = '.convex.cloud'

/** Where a deployment takes live watches. One on this computer serves its site one port above that. */
export function clientUrlFor(siteUrl: string): string {
  if (BUILT_IN_ROOM_URL && isSame(siteUrl, BUILT_IN_SITE_URL)) return BUILT_IN_ROOM_URL
  return otherAddress(siteUrl, HOSTED_SITE_DOMAIN, HOSTED_CLIENT_DOMAIN, -1)
}

export function siteUrlFor(clientUrl: string): string {
  if (BUILT_IN_SITE_URL && isSame(clientUrl, BUILT_IN_ROOM_URL)) return BUILT_IN_SITE_URL
  return otherAddress(clientUrl, HOSTED_CLIENT_DOMAIN, HOSTED_SITE_DOMAIN, 1)
}

function isSame(address: string, builtIn: string | undefined): boolean {
  return builtIn !== undefined && new URL(address).href === new URL(builtIn).href
}

function otherAddress(address: string, domain: string, otherDomain: string, portStep: number): string {
  const url = new URL(address)
  if (url.hostname.endsWith(domain)) url.hostname = url.hostname.slice(0, -domain.length) + otherDomain
  else if (url.port) url.port = String(Number(url.port) + portStep)
  return url.href.replace(/\/+$/, '')
}
