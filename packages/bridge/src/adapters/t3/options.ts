import type { T3Session } from './t3client'

export const T3_TIMINGS = {
  now: () => Date.now(),
  /** How long an operation waits for the connection and its first snapshot. */
  readyMs: 15_000,
  /** The least time between two self-pairings, and between two tries of a refused session. */
  refusedRetryMs: 300_000,
  retryMs: 5_000,
  /** How often the saved session is read again while T3 Code refuses the present one. */
  sessionPollMs: 30_000,
  pollMs: 3_000,
  threadFlushMs: 250,
}

export type T3Options = Partial<typeof T3_TIMINGS> & {
  executable?: string
  /** A project's id or folder, for starts that name neither folder nor repository. */
  project?: string
  session?: T3Session
  loadSession?(): Promise<T3Session | undefined>
  /** Pairs by itself and saves the new session. */
  pairAgain?(): Promise<T3Session | undefined>
  sharedThreads?: string[]
}

export type T3Settings = T3Options &
  typeof T3_TIMINGS & {
    executable: string
    pairBySelf(options?: { skipWait: boolean }): Promise<T3Session | undefined>
  }
