import { cpSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readLocalRoom } from '@varlo/room-host/localRoom'
import { expect, it } from 'vitest'
import { onDriveZ, startWine } from '../../../stand-ins/wine/testing'
import { REPOSITORY } from './support/startedProgram'

const NO_PACKAGES = JSON.stringify({ name: 'clone', lockfileVersion: 3, packages: { '': { name: 'clone' } } })
const INSTALL = `import { install } from './lib/install.mjs'
import { runScript } from './lib/steps.mjs'
await runScript(install)`

it('replaces packages while the room runs, but none while the app does', async () => {
  const computer = await startWine({
    VARLO_ROOM_DATA: 'C:\\room',
    npm_execpath: onDriveZ(process.env.npm_execpath ?? ''),
  })
  const clone = join(computer.drive, 'clone')
  const modules = join(clone, 'node_modules')
  const libraries = join(process.env.VARLO_WINE ?? '', 'node_modules')
  cpSync(join(REPOSITORY, 'scripts'), join(clone, 'scripts'), { recursive: true })
  // npm would link the second to the first, and Wine shows no links.
  for (const place of ['packages/room-host', 'node_modules/@varlo/room-host']) {
    for (const part of ['package.json', 'bin', 'dist']) {
      cpSync(join(REPOSITORY, 'packages/room-host', part), join(clone, place, part), { recursive: true })
    }
  }
  for (const name of ['libsql', '@neon-rs/load']) {
    cpSync(join(REPOSITORY, 'node_modules', name), join(modules, name), { recursive: true })
  }
  for (const name of ['@libsql', '@lydell']) cpSync(join(libraries, name), join(modules, name), { recursive: true })
  writeFileSync(join(clone, 'package.json'), '{"name":"clone","type":"module"}')
  writeFileSync(join(clone, 'package-lock.json'), NO_PACKAGES)
  writeFileSync(join(clone, 'scripts/installOnly.mjs'), INSTALL)
  const install = () => computer.wine(['node.exe', 'C:\\clone\\scripts\\installOnly.mjs'])

  void computer.wine(['node.exe', 'C:\\clone\\packages\\room-host\\bin\\varlo-room.js', 'start'])
  await expect.poll(() => readLocalRoom(join(computer.drive, 'room'))).toBeDefined()
  const library = "require('C:/clone/node_modules/@lydell/node-pty-win32-x64/conpty.node')"
  const life = "setInterval(() => require('fs').existsSync('C:/close') && process.exit(), 100)"
  const app = computer.wine(['node.exe', '-e', `${library};require('fs').mkdirSync('C:/open');${life}`])
  await expect.poll(() => existsSync(join(computer.drive, 'open'))).toBe(true)
  expect(await install()).toContain('Close Varlo Roda first')
  expect(existsSync(join(modules, '@neon-rs'))).toBe(true)

  mkdirSync(join(computer.drive, 'close'))
  await app
  expect(await install()).not.toContain('Varlo Roda')
  expect([existsSync(join(modules, 'libsql')), existsSync(join(modules, '.installed'))]).toEqual([false, true])
})
