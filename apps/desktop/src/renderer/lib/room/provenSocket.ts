import { newChallenge, PROOF_WAIT_MS } from '@varlo/protocol/roomProof'
import type { LocalSignIn } from '../../../shared/signIn'

/**
 * A WebSocket that opens only to the room on this computer, as its `webSocketConstructor`. While that room is down,
 * another user may take its port: so the page sends nothing before the answer there has passed the app's check.
 */
export function provenSocket({ isOurRoom }: Pick<LocalSignIn, 'isOurRoom'>): typeof WebSocket {
  return class extends WebSocket {
    constructor(address: string | URL) {
      const challenge = newChallenge(new URL(address).port)
      super(`${address}?challenge=${challenge}`)
      let isProven = false
      const timer = setTimeout(() => this.close(), PROOF_WAIT_MS)
      this.addEventListener('open', (event) => !isProven && event.stopImmediatePropagation())
      this.addEventListener(
        'message',
        async (event) => {
          event.stopImmediatePropagation()
          isProven = await isOurRoom(challenge, String(event.data)).catch(() => false)
          clearTimeout(timer)
          if (isProven && this.readyState === WebSocket.OPEN) this.dispatchEvent(new Event('open'))
          else this.close()
        },
        { once: true },
      )
    }
  }
}
