import type { EventEmitter } from 'node:events'
import type { AppUpdater } from 'electron-updater'
import type { Downloader, DownloadListener } from '../updater'

const STAGED = 'update-downloaded'

/** The system's own updater on macOS. */
export type NativeUpdater = EventEmitter & { checkForUpdates(): void }

/** The package on Windows and Linux has both, but keeps them out of its types. */
interface Installing {
  installerPath: string | null
  addQuitHandler(): void
}

/** The feed's address stands in the update configuration that packaging wrote into the app. */
export function downloaderOf(updater: AppUpdater, listener: DownloadListener, native?: NativeUpdater): Downloader {
  const installing = updater as unknown as Installing
  updater.autoDownload = false
  updater.autoInstallOnAppQuit = false
  updater.disableWebInstaller = true
  const isSupported = updater.isUpdateSupported
  updater.isUpdateSupported = (offered) => listener.accepts(offered.version) && isSupported(offered)

  native?.on(STAGED, listener.onStaged)
  // Asked to quit and install too early, the package leaves a listener that quits whenever staging next succeeds.
  const pruneQuitListeners = native && listenerGuard(native, STAGED)
  updater.on('download-progress', ({ percent }) => listener.onProgress(percent))
  updater.on('update-downloaded', ({ version, downloadedFile }) => listener.onDownloaded(version, downloadedFile))
  updater.on('appimage-filename-updated', listener.onAppImageMoved)
  updater.on('error', (error) => listener.onError(error))

  return {
    async check() {
      const found = await updater.checkForUpdates()
      return found?.isUpdateAvailable ? found.updateInfo : undefined
    },
    download: async () => updater.downloadUpdate(),
    stage: native && (() => native.checkForUpdates()),
    installerPath: () => installing.installerPath ?? undefined,
    installOnQuit() {
      // The handler is added only while the switch is on, and reads it again at the quit.
      updater.autoInstallOnAppQuit = true
      installing.addQuitHandler()
    },
    cancelInstall() {
      updater.autoInstallOnAppQuit = false
      pruneQuitListeners?.()
    },
    quitAndInstall: () => updater.quitAndInstall(true, true),
  }
}

/** Returns the function that removes every listener added from now on. */
function listenerGuard(emitter: EventEmitter, event: string): () => void {
  const kept = emitter.listeners(event)
  return () => {
    for (const added of emitter.listeners(event)) if (!kept.includes(added)) emitter.off(event, added as () => void)
  }
}
