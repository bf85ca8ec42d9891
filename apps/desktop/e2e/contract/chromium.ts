import { readLaunch, shellOptions } from '../../src/main/launch'
import { ChromiumShell } from '../../src/main/shell/chromium/chromiumShell'
import { startProbe } from './probe'

const launch = readLaunch(import.meta.url)
await startProbe(new ChromiumShell(shellOptions(launch, '')), launch)
