import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'

const LAUNCHERS = new URL('../../../dist/main/bin', import.meta.url)
const APP = '#!/bin/sh\necho "$ELECTRON_RUN_AS_NODE $(basename "$1") $2"'

function launcherIn(resources: string) {
  cpSync(LAUNCHERS, join(resources, 'bin'), { recursive: true })
  return () => execFileSync(join(resources, 'bin/varlo'), ['guide'], { encoding: 'utf8', stdio: 'pipe' })
}

it.each([
  ['Varlo Roda.app/Contents/MacOS/Varlo Roda', 'Varlo Roda.app/Contents/Resources/app/main'],
  ['opt/varlo-roda', 'opt/resources/app/main'],
])('runs a program on the installed app at %s', (app, main) => {
  const folder = temporaryFolder()
  const [executable, resources] = [join(folder, app), join(folder, main)]
  const launch = launcherIn(resources)
  mkdirSync(dirname(executable), { recursive: true })
  writeFileSync(executable, APP, { mode: 0o755 })
  expect(launch()).toBe('1 varlo.js guide\n')
})

it('is built without links, which would lead a copy of the clone back to the first', () => {
  const built = readdirSync(new URL('..', LAUNCHERS), { recursive: true, withFileTypes: true })
  expect(built.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name)).toEqual([])
})
