/** Where the room's own HTTP routes answer. */
export function siteUrl(): string {
  return process.env.CONVEX_SITE_URL ?? ''
}

/** Where links for people lead: a product site, or else the room itself. */
export function linkOrigin(): string {
  return process.env.SITE_ORIGIN || siteUrl()
}
