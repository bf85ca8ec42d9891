import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it, vi } from 'vitest'

const { nameElectron } = await import(new URL('electron.mjs', import.meta.url).href)

it('signs a fetched Electron once, after it got our name, and does without where that fails', () => {
  const folder = temporaryFolder()
  const app = join(folder, 'Electron.app')
  const program = join(app, 'Contents/MacOS/Electron')
  const plist = join(app, 'Contents/Info.plist')
  const signed = join(folder, 'signed')
  writeFileSync(join(folder, 'codesign'), `#!/bin/sh\necho "$@" "$(cat '${plist}')" >> '${signed}'\nexit 1`, {
    mode: 0o755,
  })
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  const describe = () => 'ours'

  nameElectron(program, describe)
  expect(existsSync(signed)).toBe(false)
  mkdirSync(join(app, 'Contents'), { recursive: true })
  writeFileSync(plist, 'theirs')
  for (const _start of ['first', 'second']) nameElectron(program, describe)
  expect(readFileSync(signed, 'utf8')).toBe(`--force --deep --sign - ${app} ours\n`)
})
