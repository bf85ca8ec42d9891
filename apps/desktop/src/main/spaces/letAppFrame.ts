import type { ResponseHeaders } from '../shell/desktopShell'

const POLICY = 'content-security-policy'

/** A viewer page forbids all framing. With these headers the app, and no other page, may frame it. */
export function letAppFrame(headers: ResponseHeaders, appOrigin: string): ResponseHeaders {
  const ancestors = `frame-ancestors ${appOrigin}`
  const kept = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'x-frame-options')
  if (!kept.some(([name]) => name.toLowerCase() === POLICY)) kept.push(['Content-Security-Policy', ['']])
  return Object.fromEntries(
    kept.map(([name, values]) => [
      name,
      name.toLowerCase() === POLICY ? values.map((policy) => withAncestors(policy, ancestors)) : values,
    ]),
  )
}

function withAncestors(policy: string, ancestors: string): string {
  const directives = policy
    .split(';')
    .map((directive) => directive.trim())
    .filter(Boolean)
  const first = directives.findIndex(isAncestors)
  const others = directives.filter((directive) => !isAncestors(directive))
  return others.toSpliced(first < 0 ? others.length : first, 0, ancestors).join('; ')
}

function isAncestors(directive: string): boolean {
  return /^frame-ancestors(\s|$)/i.test(directive)
}
