import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { findBrowser } from '../../src/main/shell/presentShell'

/** For `env`: the app's window opens in a Chromium with these further switches. */
export function withBrowserSwitches(switches: string[]): NodeJS.ProcessEnv {
  const browser = join(temporaryFolder(), 'browser')
  const words = [findBrowser(), ...switches].map((word) => `'${word}'`).join(' ')
  writeFileSync(browser, `#!/bin/sh\nexec ${words} "$@"\n`, { mode: 0o755 })
  return { VARLO_SHELL: 'chromium', VARLO_CHROMIUM: browser }
}
