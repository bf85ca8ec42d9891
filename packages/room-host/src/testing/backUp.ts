import { cp, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { TestHost } from './testHost'

/** Copies the room as it is now. The function that it gives puts the copy in the room's place, under open windows. */
export async function backUp(host: TestHost): Promise<() => Promise<void>> {
  const before = await mkdtemp(join(tmpdir(), 'varlo-before-'))
  const after = `${before}-after`
  onTestFinished(async () => {
    for (const copy of [before, after]) await rm(copy, { recursive: true, force: true })
  })
  await host.kill()
  await cp(host.dataFolder, before, { recursive: true })
  await host.restart()
  return async () => {
    await host.kill()
    // At once, since the window soon starts the room itself.
    await rename(host.dataFolder, after)
    await rename(before, host.dataFolder)
    await host.restart()
  }
}
