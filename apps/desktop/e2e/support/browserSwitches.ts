import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { findBrowser } from '../../src/main/shell/presentShell'

const NAMES = '--host-resolver-rules='

/** For `env`: the app's window opens in a Chromium with these further switches. */
export function withBrowserSwitches(switches: string[]): NodeJS.ProcessEnv {
  const browser = join(temporaryFolder(), 'browser')
  const words = [findBrowser(), ...switches].map((word) => `'${word}'`).join(' ')
  // Of two such switches the browser heeds the last, which is the app's.
  const names = switches.find((word) => word.startsWith(NAMES))?.slice(NAMES.length)
  const addNames = `case $word in ${NAMES}*) word="$word, ${names}" ;; esac`
  const script = [
    '#!/bin/sh',
    `for word; do shift; ${names ? addNames : ':'}; set -- "$@" "$word"; done`,
    `exec ${words} "$@"`,
  ]
  writeFileSync(browser, script.join('\n'), { mode: 0o755 })
  return { VARLO_SHELL: 'chromium', VARLO_CHROMIUM: browser }
}
