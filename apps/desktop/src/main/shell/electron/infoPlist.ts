import { APP_SCHEME } from '../../../shared/origins'
import { APP_NAME } from '../../buildSettings'

/** macOS leads links only to an app whose own description names their scheme, and Electron's names none. */
export function withScheme(plist: string): string {
  if (plist.includes('CFBundleURLTypes')) return plist
  const type = `<dict><key>CFBundleURLName</key><string>${APP_NAME}</string><key>CFBundleURLSchemes</key><array><string>${APP_SCHEME}</string></array></dict>`
  return plist.replace(/<\/dict>\s*<\/plist>\s*$/, `<key>CFBundleURLTypes</key><array>${type}</array>$&`)
}
