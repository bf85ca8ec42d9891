/** Set to 1, this makes the desktop app's executable run a script, as Node would. */
export const SCRIPT_MODE = 'ELECTRON_RUN_AS_NODE'

export function isInsideDesktopApp(): boolean {
  return process.versions.electron !== undefined
}
