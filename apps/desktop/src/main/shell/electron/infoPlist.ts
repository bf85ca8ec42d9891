import { APP_SCHEME } from '../../../shared/origins'
import { APP_ID, APP_NAME } from '../../buildSettings'

const OURS = { CFBundleIdentifier: APP_ID, CFBundleName: APP_NAME, CFBundleDisplayName: APP_NAME }

/** Electron's description of itself to macOS with our name, and with our links, of which it says nothing. */
export function asOurApp(plist: string): string {
  const named = Object.entries(OURS).reduce(
    (text, [key, value]) => text.replace(new RegExp(`(<key>${key}</key>\\s*<string>)[^<]*`), `$1${value}`),
    plist,
  )
  if (named.includes('CFBundleURLTypes')) return named
  const type = `<dict><key>CFBundleURLName</key><string>${APP_NAME}</string><key>CFBundleURLSchemes</key><array><string>${APP_SCHEME}</string></array></dict>`
  return named.replace(/<\/dict>\s*<\/plist>\s*$/, `<key>CFBundleURLTypes</key><array>${type}</array>$&`)
}
