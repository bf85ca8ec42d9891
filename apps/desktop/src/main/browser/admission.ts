import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { CALLS, type Pass } from './pageScripts'

/**
 * Anyone on this computer can reach a loopback port. Only the browser that brought the code is let in. Its cookie opens
 * the pages, which hold no secret: a browser sends it to every port of this computer, so whoever listens there gets it.
 * The right to call lies in the page's storage, which belongs to one port.
 */
export class Admission {
  readonly code = newSecret()
  readonly pass: Pass = { page: newSecret(), app: newSecret() }
  private readonly cookie: string
  private isCodeUsed = false

  constructor(port: number) {
    // A second person has another port.
    this.cookie = `varlo-${port}=${newSecret()}`
  }

  /** The cookie to set, the first time that the right code comes. */
  redeem(code: string): string | undefined {
    if (this.isCodeUsed || !isSame(code, this.code)) return undefined
    this.isCodeUsed = true
    return `${this.cookie}; Path=/; HttpOnly; SameSite=Lax`
  }

  opensPages({ cookie = '' }: IncomingHttpHeaders): boolean {
    return cookie.split(/;\s*/).some((entry) => isSame(entry, this.cookie))
  }

  mayCall(headers: IncomingHttpHeaders): boolean {
    return isSame(String(headers[CALLS.pageHeader]), this.pass.page)
  }
}

function newSecret(): string {
  return randomBytes(16).toString('base64url')
}

function isSame(given: string, secret: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(secret))
}
