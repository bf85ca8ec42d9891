import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { onTestFinished } from 'vitest'
import { serveT3 } from './server'

export type T3 = Awaited<ReturnType<typeof serveT3>>

/** Ends with the test. */
export async function startT3(): Promise<T3> {
  const t3 = await serveT3(temporaryFolder())
  onTestFinished(t3.close)
  return t3
}
