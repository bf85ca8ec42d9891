import { execFileSync } from 'node:child_process'
import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { tellLaunchers } from './launchers'

it("runs a program on the app's own executable in script mode, and on Node once the app does", async () => {
  const resources = temporaryFolder()
  cpSync(new URL('../../../dist/main/bin', import.meta.url), join(resources, 'bin'), { recursive: true })
  const executable = join(resources, 'the app')
  writeFileSync(executable, '#!/bin/sh\necho "$ELECTRON_RUN_AS_NODE $(basename "$1") $2"', { mode: 0o755 })
  const launch = () => execFileSync(join(resources, 'bin/varlo'), ['guide'], { encoding: 'utf8', stdio: 'pipe' })

  await tellLaunchers(resources, { executable, scriptMode: { ELECTRON_RUN_AS_NODE: '1' } })
  expect(launch()).toBe('1 varlo.js guide\n')
  await tellLaunchers(resources, { executable: process.execPath, scriptMode: {} })
  expect(launch).toThrow('Cannot find module')
})
