import type { ResponseHeaders } from '../shell/desktopShell'

const POLICY = 'content-security-policy'
const REPLACED = ['x-frame-options', 'connection-allowlist']
// A Space belongs to whoever shares it, and the other ports of this computer don't.
const OWN_FORWARD = "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:; form-action 'self'"

/** A viewer page forbids all framing. With these headers only the app may frame it, and it reaches only its gateway. */
export function letAppFrame(headers: ResponseHeaders, appOrigin: string): ResponseHeaders {
  const ancestors = `frame-ancestors ${appOrigin}`
  const kept = Object.entries(headers).filter(([name]) => !REPLACED.includes(name.toLowerCase()))
  const isPolicy = ([name]: [string, string[]]) => name.toLowerCase() === POLICY
  const policies = kept.filter(isPolicy).flatMap(([, values]) => values)
  return {
    ...Object.fromEntries(kept.filter((header) => !isPolicy(header))),
    'Content-Security-Policy': [...policies, OWN_FORWARD].map((policy) => withAncestors(policy, ancestors)),
    // The one that covers WebRTC too.
    'Connection-Allowlist': ['(response-origin)'],
  }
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
