// What Electron offers only to an app that an installer has put in place.
import { app, autoUpdater, net } from 'electron'
import type { SystemLoginItem } from '../desktopShell'
import type { Updater } from '../updater'
import { downloaderOf } from './downloader'

const IS_MAC = process.platform === 'darwin'

export const UPDATER: Updater = {
  async open(listener) {
    const { default: updaters } = await import('electron-updater')
    return downloaderOf(updaters.autoUpdater, listener, IS_MAC ? autoUpdater : undefined)
  },
  fetch: (address) => net.fetch(address, { cache: 'no-store' }),
}

export const LOGIN_ITEM: SystemLoginItem = {
  read() {
    const { openAtLogin, executableWillLaunchAtLogin, status } = app.getLoginItemSettings()
    if (IS_MAC) return { on: openAtLogin, needsApproval: status === 'requires-approval' }
    return { on: executableWillLaunchAtLogin, needsApproval: false }
  },
  write: (on) => app.setLoginItemSettings({ openAtLogin: on }),
}
