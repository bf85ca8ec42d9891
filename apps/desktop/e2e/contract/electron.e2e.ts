// The same contract for the other shell, on a stand-in for Electron.
import { afterAll } from 'vitest'
import { openElectron } from '../support/electron'

const electron = await openElectron()
for (const [name, value] of Object.entries(electron.env)) {
  if (value === undefined) delete process.env[name]
  else process.env[name] = value
}
afterAll(electron.remove)

await import('./shell.e2e')
