import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { app } from 'electron'
import { reportFailure } from './failure'
import { readLaunch, shellOptions } from './launch'
import { ElectronShell } from './shell/electron/electronShell'
import { showFailure } from './shell/electron/showFailure'
import { startApp } from './startApp'

onClosedOutput()
try {
  const launch = readLaunch(import.meta.url)
  await startApp(new ElectronShell(shellOptions(launch, app.getPath('appData'))), launch)
} catch (error) {
  reportFailure(error, showFailure)
  app.exit(1)
}
