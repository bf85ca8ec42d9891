import { writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppImageUpdater } from 'electron-updater'

export interface InstalledApp {
  version: string
  site: string
  /** For the update configuration and the cache. */
  folder: string
  quit(): void
  onQuit(listener: (exitCode: number) => void): void
}

/**
 * The published updater of AppImages, which really replaces the file that `APPIMAGE` names, with plain Node.js in
 * Electron's place. Its download compares no digest, so that whatever the feed serves reaches our own checks.
 */
export class DownloaderWithoutElectron extends AppImageUpdater {
  readonly httpExecutor = {
    request: async ({ hostname, port, path }: Record<string, string>) => get(`http://${hostname}:${port}${path}`),
    download: async (address: URL, file: string) => writeFile(file, await get(address)),
  }

  constructor({ version, site, folder, quit, onQuit }: InstalledApp) {
    const appUpdateConfigPath = join(folder, 'app-update.yml')
    const configuration = { provider: 'generic', url: `${site}/updates/latest`, updaterCacheDirName: 'updater' }
    writeFileSync(appUpdateConfigPath, JSON.stringify(configuration))
    const folders = { appUpdateConfigPath, userDataPath: folder, baseCachePath: folder }
    const life = { whenReady: async () => {}, relaunch() {}, quit, onQuit }
    super(null, { version, name: 'Varlo Roda', isPackaged: true, ...folders, ...life })
    this.logger = null
    this.disableDifferentialDownload = true
  }

  override quitAndInstall(isSilent?: boolean, runsAfterwards?: boolean): void {
    if (this.install(isSilent, runsAfterwards)) this.app.quit()
  }
}

async function get(address: string | URL): Promise<string> {
  // Electron's network names the system's failure on the error itself.
  const response = await fetch(address).catch((error) => Promise.reject(error.cause))
  if (!response.ok) throw Object.assign(new Error(response.statusText), { statusCode: response.status })
  return response.text()
}
