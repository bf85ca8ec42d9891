import type { ServerResponse } from 'node:http'
import { signInError } from './issuer'

/** The page to show. With neither a code nor a failure, the sign-in waits on. */
interface Verdict {
  status: number
  text?: string
  code?: string
  failure?: Error
}

const PAGE_STYLE = 'font: 16px system-ui, sans-serif; max-width: 32rem; margin: 4rem auto'

export function judgeCallback(target: string, expected: { state: string; issuer: string }): Verdict {
  const url = URL.parse(target, 'http://127.0.0.1')
  if (url?.pathname !== '/callback') return { status: 404 }
  const { state, iss, error, code } = Object.fromEntries(url.searchParams)
  if (state !== expected.state) {
    return { status: 400, text: "This sign-in link isn't the one varlo login is waiting for." }
  }
  if (iss !== undefined && iss !== expected.issuer) {
    const failure = signInError('invalid', `The sign-in came from ${iss}, not ${expected.issuer}.`)
    return { status: 400, text: 'This sign-in came from the wrong server.', failure }
  }
  if (error !== undefined) {
    const message = error === 'access_denied' ? 'Sign-in canceled.' : `Clerk refused the sign-in (${error}).`
    return { status: 200, text: 'Sign-in canceled. You can close this tab.', failure: signInError(error, message) }
  }
  if (!code) return { status: 400, text: 'This sign-in link has no code.' }
  return { status: 200, text: 'Signed in to Varlo Roda. You can close this tab.', code }
}

export function sendPage(response: ServerResponse, status: number, text?: string): void {
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
  response.end(text && page(text))
}

function page(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  return `<!doctype html><meta charset="utf-8"><title>Varlo Roda</title><body style="${PAGE_STYLE}"><p>${escaped}</p>`
}
