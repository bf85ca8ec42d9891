// The real main process in Chromium, given the updater that only Electron has.
import { DownloaderWithoutElectron } from '../../../../stand-ins/updates/downloader'
import { APP_VERSION } from '../../src/main/buildSettings'
import { readLaunch, shellOptions } from '../../src/main/launch'
import { ChromiumShell } from '../../src/main/shell/chromium/chromiumShell'
import { downloaderOf } from '../../src/main/shell/electron/downloader'
import type { Updater } from '../../src/main/shell/updater'
import { startApp } from '../../src/main/startApp'
import { SITE_ORIGIN } from '../../src/shared/buildSettings'

const launch = readLaunch(import.meta.url)
const shell = new ChromiumShell(shellOptions(launch, ''))
const installed = {
  version: APP_VERSION,
  site: SITE_ORIGIN ?? '',
  folder: launch.chosenDataFolder ?? '',
  quit: () => shell.quit(),
  onQuit: (listener: (exitCode: number) => void) => void process.on('exit', listener),
}
const updater: Updater = {
  open: async (listener) => downloaderOf(new DownloaderWithoutElectron(installed), listener),
  fetch,
}
await startApp(Object.assign(shell, { updater }), launch)
