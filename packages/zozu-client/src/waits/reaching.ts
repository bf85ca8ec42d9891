import { hasCode } from '../errors'
import type { Clock } from './clock'

const FIRST_RETRY_MS = 500
const RETRY_MS = 2000

/** Asks a room that is out of reach again, as while it restarts. Once the time is up, that failure is the answer. */
export async function askUntilReached<Answer>(
  ask: () => Promise<Answer>,
  { deadline, clock, signal }: { deadline: number; clock: Clock; signal?: AbortSignal },
): Promise<Answer> {
  for (let retryMs = FIRST_RETRY_MS; ; retryMs = RETRY_MS) {
    try {
      return await ask()
    } catch (error) {
      if (!hasCode(error, 'network_error') || error.status !== 0) throw error
      await clock.sleep(Math.min(retryMs, Math.max(0, deadline - clock.now())), signal)
      if (signal?.aborted || clock.now() >= deadline) throw error
    }
  }
}
