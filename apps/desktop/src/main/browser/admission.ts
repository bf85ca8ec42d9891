import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'

/** Anyone on this computer can reach a loopback port. Only the browser that brought the code is let in. */
export class Admission {
  readonly code = randomBytes(16).toString('base64url')
  private readonly pass = randomBytes(32).toString('base64url')
  private readonly cookieName: string
  private isCodeUsed = false

  constructor(port: number) {
    // Cookies don't tell ports apart, and a second person has another port.
    this.cookieName = `varlo-${port}`
  }

  /** The cookie to set, the first time that the right code comes. */
  redeem(code: string): string | undefined {
    if (this.isCodeUsed || !isSame(code, this.code)) return undefined
    this.isCodeUsed = true
    return `${this.cookieName}=${this.pass}; Path=/; HttpOnly; SameSite=Lax`
  }

  admits({ cookie = '' }: IncomingHttpHeaders): boolean {
    return cookie.split(/;\s*/).some((entry) => isSame(entry, `${this.cookieName}=${this.pass}`))
  }
}

/** Pages on other loopback ports send our cookie too, so a call must also come from our own page. */
export function isFromOwnPage({ origin, host }: IncomingHttpHeaders): boolean {
  return origin === `http://${host}`
}

function isSame(given: string, secret: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(secret))
}
