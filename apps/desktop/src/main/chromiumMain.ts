import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { reportFailure } from './failure'
import { readLaunch, shellOptions } from './launch'
import { ChromiumShell } from './shell/chromium/chromiumShell'
import { applicationDataFolder } from './shell/chromium/systemPrograms'
import { startApp } from './startApp'

onClosedOutput()
try {
  const launch = readLaunch(import.meta.url)
  await startApp(new ChromiumShell(shellOptions(launch, applicationDataFolder())), launch)
} catch (error) {
  reportFailure(error)
}
