import { generateWhsecSecret } from '@varlo/protocol/node/webhookSignatures'

const ROTATION_GRACE_MS = 300_000

/** A subscription's secrets. Around a change several hold, since deliveries signed with either may be on their way. */
export class SigningSecrets {
  current = generateWhsecSecret()
  #pending?: string
  #retiring: { secret: string; until: number }[] = []

  accepted(): string[] {
    this.#retiring = this.#retiring.filter(({ until }) => until > Date.now())
    return [this.#pending ?? [], this.current, this.#retiring.map(({ secret }) => secret)].flat()
  }

  /** The new secret holds from now on, and for good once `announce` has succeeded with it. */
  async rotate<Answer>(announce: (secret: string) => Promise<Answer>): Promise<Answer> {
    const next = generateWhsecSecret()
    this.#pending = next
    try {
      const answer = await announce(next)
      this.#retiring.push({ secret: this.current, until: Date.now() + ROTATION_GRACE_MS })
      this.current = next
      return answer
    } finally {
      this.#pending = undefined
    }
  }
}
