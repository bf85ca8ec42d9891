/** What a shell that can replace the installed app offers. It neither downloads nor installs unasked. */
export interface Updater {
  open(listener: DownloadListener): Promise<Downloader>
  /** Through the shell's own network stack, past every cache. */
  fetch(address: string): Promise<Response>
}

export interface OfferedUpdate {
  version: string
  /** `url` is the installer's name, or ends in it; `sha512` is in base64. */
  files: { url: string; sha512: string }[]
}

export interface DownloadListener {
  /** Asked during a check; a version that isn't accepted counts as no update. */
  accepts(version: string): boolean
  onProgress(percent: number): void
  /** Also for an installer that an earlier run left in the cache. */
  onDownloaded(version: string, path: string): void
  /** macOS has taken the installer that `stage` offered. */
  onStaged(): void
  onAppImageMoved(path: string): void
  onError(error: unknown): void
}

export interface Downloader {
  check(): Promise<OfferedUpdate | undefined>
  /** Of what the last check found. */
  download(): Promise<unknown>
  /** On macOS, in place of the two below: hands the installer to the system, which installs it at the next quit. */
  stage: (() => void) | undefined
  /** The file that it would install. */
  installerPath(): string | undefined
  installOnQuit(): void
  /** Takes back `installOnQuit`, and a `quitAndInstall` that is still waiting for the system. */
  cancelInstall(): void
  /** Silently; the app starts again afterwards. */
  quitAndInstall(): void
}
