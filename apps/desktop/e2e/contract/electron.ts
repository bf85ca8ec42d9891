import { readLaunch, shellOptions } from '../../src/main/launch'
import { ElectronShell } from '../../src/main/shell/electron/electronShell'
import { startProbe } from './probe'

const launch = readLaunch(import.meta.url)
await startProbe(new ElectronShell(shellOptions(launch, '')), launch)
