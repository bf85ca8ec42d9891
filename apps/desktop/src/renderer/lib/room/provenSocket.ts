import { newChallenge, PROOF_WAIT_MS } from '@varlo/protocol/roomProof'
import type { LocalSignIn } from '../../../shared/signIn'

/**
 * A WebSocket that opens only to the room on this computer, as its `webSocketConstructor`. While that room is down,
 * another user may take its port: so the page sends nothing before the answer there has passed the app's check.
 */
export async function provenSocket({ isOurRoom, now }: Pick<LocalSignIn, 'isOurRoom' | 'now'>) {
  // The room answers only questions from its own time, and a browser's clock may differ from that of its computer.
  let aheadMs = 0
  async function learnTime(): Promise<void> {
    const askedAt = Date.now()
    try {
      const time = await now()
      // The answer takes a while: clocks that may agree count as equal.
      aheadMs = Math.max(askedAt - time, 0) + Math.min(Date.now() - time, 0)
    } catch {
      // An app that runs since before its update tells none.
    }
  }
  await learnTime()

  return class extends WebSocket {
    constructor(address: string | URL) {
      const challenge = newChallenge(new URL(address).port, Date.now() - aheadMs)
      super(`${address}?challenge=${challenge}`)
      let isProven = false
      const timer = setTimeout(() => this.close(), PROOF_WAIT_MS)
      this.addEventListener('open', (event) => !isProven && event.stopImmediatePropagation())
      this.addEventListener(
        'message',
        async (event) => {
          event.stopImmediatePropagation()
          isProven = await isOurRoom(challenge, String(event.data)).catch(() => false)
          if (!isProven) await learnTime()
          clearTimeout(timer)
          if (isProven && this.readyState === WebSocket.OPEN) this.dispatchEvent(new Event('open'))
          else this.close()
        },
        { once: true },
      )
    }
  }
}
