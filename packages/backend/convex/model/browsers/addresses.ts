import { refuse } from '../functions/refuse'

const MAX_URL_LENGTH = 2_000
// A number after the colon is a port, as in "localhost:3000".
const NAMES_SCHEME = /^[a-z][a-z0-9+.-]*:(?!\d+(\/|$))/i

/** A web address from what a person typed. */
export function requireWebAddress(typed: string): string {
  const text = requireShort(typed.trim())
  const whole = NAMES_SCHEME.test(text) ? text : `https://${text}`
  const href = URL.canParse(whole) ? new URL(whole).href : ''
  if (!/^https?:/.test(href)) refuse('invalid', 'Enter a web address, such as https://example.com.')
  return requireShort(href)
}

/** Before parsing too: a long host name takes the parser seconds. */
function requireShort(text: string): string {
  return text.length <= MAX_URL_LENGTH ? text : refuse('invalid', 'Use an address of at most 2,000 characters.')
}
