// The same contract for the other shell, on a stand-in for Electron.
import { useElectron } from '../support/electron'

await useElectron()
await import('./shell.e2e')
