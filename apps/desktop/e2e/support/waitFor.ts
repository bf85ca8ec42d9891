import { setTimeout as sleep } from 'node:timers/promises'

const PATIENCE_MS = 60_000
const LOOK_EVERY_MS = 15

export async function waitFor<Value>(what: string, look: () => Value | undefined | false): Promise<Value> {
  for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await sleep(LOOK_EVERY_MS)) {
    const found = look()
    if (found) return found
  }
  throw new Error(`Gave up waiting for ${what}.`)
}
