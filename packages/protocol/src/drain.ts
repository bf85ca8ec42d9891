import { retryDelay } from './retryDelay'

export const RETRY_MIN_MS = 1000
export const RETRY_MAX_MS = 30_000

export type DrainResult = 'more' | 'retry' | 'done'
export type Drainer = { kick(): void; stop(): void }

/** Repeats `step`, never twice at once, until nothing is left. A kick during a step gives one more step. */
export function drainer(step: () => Promise<DrainResult>, sleep: (ms: number) => Promise<unknown>): Drainer {
  let isRunning = false
  let isKickedAgain = false
  let isStopped = false

  async function loop(): Promise<void> {
    let failures = 0
    isRunning = true
    try {
      while (!isStopped) {
        isKickedAgain = false
        const result = await attempt(step)
        if (isStopped || (result === 'done' && !isKickedAgain)) return
        if (result === 'retry') await sleep(retryDelay(failures++, RETRY_MIN_MS, RETRY_MAX_MS))
        else failures = 0
      }
    } finally {
      isRunning = false
    }
  }

  return {
    kick() {
      if (isRunning) isKickedAgain = true
      else void loop()
    },
    stop() {
      isStopped = true
    },
  }
}

async function attempt(step: () => Promise<DrainResult>): Promise<DrainResult> {
  try {
    return await step()
  } catch {
    return 'retry'
  }
}
