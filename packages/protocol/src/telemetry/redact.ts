export const MESSAGE_LIMIT = 300

// Every pattern must take linear time: one that may fail at the end of a long word starts only at that word's start.
const EMAIL_ADDRESS = /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g
const ADJOINING_ADDRESSES = new RegExp(`(?<![\\w.+-])(?:${EMAIL_ADDRESS.source})+`, 'g')

type Rule = (text: string) => string

const mark =
  (pattern: RegExp, replacement: string): Rule =>
  (text) =>
    text.replace(pattern, replacement)

// Everything from the first quote to the last goes: quotes inside what was quoted can't be told from its end.
const RULES: Rule[] = [
  mark(/".*"/gs, '"[redacted]"'),
  mark(/'.*'/gs, "'[redacted]'"),
  mark(/`.*`/gs, '`[redacted]`'),
  (text) => text.replace(/\beyJ[\w-]{4}[\w-]*(\.[\w-]{4,}\.[\w-]*)?/g, (word, rest) => (rest ? '[token]' : word)),
  mark(/\b(Bearer|Basic|Convex)\s+[\w.~+/=-]{8,}/gi, '$1 [token]'),
  mark(/vrt_[\w-]{8,}/g, '[secret]'),
  mark(/\b[a-z]{2,8}_(?:live_|test_)?[A-Za-z0-9]{16,}\b/g, '[secret]'),
  mark(/\b[A-HJ-NP-Z2-9]{4}-[A-HJ-NP-Z2-9]{4}\b/g, '[code]'),
  (text) => markAddresses(text, '[email]'),
  mark(/(:\/\/(?<=[a-z][\w+.-]*:\/\/)[^\s?#"']*)(?:[?#][^\s"']*)?/gi, '$1'),
  mark(/\b[0-9a-f]{32}[0-9a-f]*\b/gi, '[hex]'),
  mark(/[\w+-]{40}[\w+-]*={0,2}/g, '[blob]'),
]

export function redact(text: string, envValues: readonly string[] = []): string {
  const redacted = RULES.reduce((left, rule) => rule(left), redactEnv(text, envValues))
  return redacted.length > MESSAGE_LIMIT ? `${redacted.slice(0, MESSAGE_LIMIT)}…` : redacted
}

export function markAddresses(text: string, replacement: string): string {
  return text.replace(ADJOINING_ADDRESSES, (addresses) => addresses.replace(EMAIL_ADDRESS, replacement))
}

export function redactEnv(text: string, envValues: readonly string[]): string {
  return envValues.reduce((left, value) => left.replaceAll(value, '[env]'), text)
}

/** Scheme, host and path: a login, a query or a fragment may hold secrets. */
export function scrubUrl(value: unknown, envValues: readonly string[] = []): string | undefined {
  if (typeof value !== 'string') return undefined
  if (!URL.canParse(value)) return redact(value.replace(/[?#].*/s, ''), envValues)
  const { protocol, host, pathname } = new URL(value)
  // Its path is the content itself.
  if (protocol === 'data:') return protocol
  return redact(`${protocol}//${host}${pathname}`, envValues)
}
