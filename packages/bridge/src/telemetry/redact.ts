export const MESSAGE_LIMIT = 300

export const EMAIL_ADDRESS = /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g

// Everything from the first quote to the last goes: quotes inside what was quoted can't be told from its end.
const PATTERNS: [RegExp, string][] = [
  [/".*"/gs, '"[redacted]"'],
  [/'.*'/gs, "'[redacted]'"],
  [/`.*`/gs, '`[redacted]`'],
  [/\beyJ[\w-]{4,}\.[\w-]{4,}\.[\w-]*/g, '[token]'],
  [/\b(Bearer|Basic|Convex)\s+[\w.~+/=-]{8,}/gi, '$1 [token]'],
  [/vrt_[\w-]{8,}/g, '[secret]'],
  [/\b[a-z]{2,8}_(?:live_|test_)?[A-Za-z0-9]{16,}\b/g, '[secret]'],
  [/\b[A-HJ-NP-Z2-9]{4}-[A-HJ-NP-Z2-9]{4}\b/g, '[code]'],
  [EMAIL_ADDRESS, '[email]'],
  [/([a-z][\w+.-]*:\/\/[^\s?#"']*)[?#][^\s"']*/gi, '$1'],
  [/\b[0-9a-f]{32,}\b/gi, '[hex]'],
  [/[\w+-]{40,}={0,2}/g, '[blob]'],
]

export function redact(text: string, envValues: readonly string[] = []): string {
  const redacted = PATTERNS.reduce((left, [pattern, mark]) => left.replace(pattern, mark), redactEnv(text, envValues))
  return redacted.length > MESSAGE_LIMIT ? `${redacted.slice(0, MESSAGE_LIMIT)}…` : redacted
}

export function redactEnv(text: string, envValues: readonly string[]): string {
  return envValues.reduce((left, value) => left.replaceAll(value, '[env]'), text)
}

/** Scheme, host and path: a login, a query or a fragment may hold secrets. */
export function scrubUrl(value: unknown, envValues: readonly string[] = []): string | undefined {
  if (typeof value !== 'string') return undefined
  if (!URL.canParse(value)) return redact(value, envValues)
  const { protocol, host, pathname } = new URL(value)
  return redact(`${protocol}//${host}${pathname}`, envValues)
}
