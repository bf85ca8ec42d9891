import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { api } from '@varlo/backend/api'
import { type LocalRoom, readLocalRoom } from '@varlo/room-host/localRoom'
import { ConvexHttpClient } from 'convex/browser'
import { beforeAll, expect, it } from 'vitest'
import { onDriveZ, startWine } from '../../../stand-ins/wine/testing'
import { REPOSITORY } from './support/startedProgram'

const ANA = { name: 'Ana', email: 'ana@example.com' }
const ROOM = join(REPOSITORY, 'packages/room-host/bin/varlo-room.js')
const BRIDGE = join(REPOSITORY, 'packages/bridge/bin/varlo-bridge.js')
const VARLO = join(REPOSITORY, 'packages/zozu-client/bin/varlo.js')
const DESKTOP = join(REPOSITORY, 'apps/desktop')
// Inside the clone, where the programs find their packages.
const BUILD = join(REPOSITORY, '.cache/wine-programs')

const { bundleMain, windowsLauncher } = await import(pathToFileURL(join(DESKTOP, 'build-main.mjs')).href)
beforeAll(() => {
  const programs = ['bridgeOfApp', 'launchApp', 'plantedPrograms', 'startLauncher'].map((name) => [
    name,
    join(DESKTOP, `e2e/support/${name}.ts`),
  ])
  return bundleMain(BUILD, Object.fromEntries(programs))
})

it('starts a launcher in a folder of any name, and keeps its words whole', async () => {
  const computer = await startWine({})
  const folder = join(computer.drive, 'R&D (x) é')
  for (const name of ['bin', 'programs']) mkdirSync(join(folder, 'resources', name), { recursive: true })
  writeFileSync(join(folder, 'resources/bin/varlo.cmd'), windowsLauncher('varlo', 'gone.exe', true))
  const program = 'console.log(JSON.stringify([process.execPath, ...process.argv.slice(2)]))'
  writeFileSync(join(folder, 'resources/programs/varlo.js'), program)
  const words = ['C:\\My Files\\', 'say \\"hi"', 'x&echo y|z', '(a) ^b', '']
  const launcher = 'C:\\R&D (x) é\\resources\\bin\\varlo.cmd'
  const start = async () => JSON.parse(await computer.node(join(BUILD, 'startLauncher.js'), [launcher, ...words]))
  expect(await start()).toEqual([expect.stringMatching(/node\.exe$/), ...words])
  copyFileSync(computer.nodeProgram, join(folder, 'Varlo Roda.exe'))
  expect(await start()).toEqual(['C:\\R&D (x) é\\Varlo Roda.exe', ...words])
})

it('runs no program that lies in a repository in place of one on PATH', async () => {
  const computer = await startWine({})
  const repository = computer.folder('repository')
  copyFileSync(computer.nodeProgram, join(computer.drive, 'repository/git.exe'))
  expect(await computer.node(join(BUILD, 'plantedPrograms.js'), [repository])).toBe('undefined\nmissing')
})

it('hands a second launch over to the first, and opens anew for one that comes during a quit', async () => {
  const computer = await startWine({})
  const launch = (word: string) => computer.node(join(BUILD, 'launchApp.js'), [computer.folder('data'), word])
  const first = launch('one')
  await expect.poll(() => existsSync(join(computer.drive, 'data/instance.pipe'))).toBe(true)
  expect([await launch('two'), await launch('anew')]).toEqual(['handed over two', 'opened anew'])
  expect(await first).toBe('opened one\nheard two\nheard anew')
})

it('runs a typed command on Windows, and tells the room of a quit in time', async () => {
  const computer = await startWine({
    VARLO_ROOM_DATA: 'C:\\room',
    VARLO_BRIDGE_HOME: 'C:\\bridge',
    VARLO_HOME: 'C:\\cli',
  })
  const withoutRuntime = await computer.node(ROOM, ['start'], { WINEDLLOVERRIDES: 'vcruntime140=' })
  expect(withoutRuntime).toContain("Microsoft's Visual C++ runtime is missing")

  void computer.node(ROOM, ['start'])
  await expect.poll(() => readLocalRoom(join(computer.drive, 'room'))).toBeDefined()
  const room = readLocalRoom(join(computer.drive, 'room'))
  if (!room) throw new Error('The room wrote no room.json.')
  await computer.node(VARLO, [
    'login',
    '--key',
    await computer.node(ROOM, ['token', '--name', ANA.name, '--email', ANA.email]),
  ])
  const ana = new ConvexHttpClient(room.url, { auth: await signIn(room), logger: false })
  await ana.mutation(api.people.ensure, {})
  await ana.mutation(api.teams.create, { name: 'Tidewater' })

  const { code } = await ana.mutation(api.machines.createPairingCode, { name: 'Workbench' })
  const app = computer.node(join(BUILD, 'bridgeOfApp.js'), [
    onDriveZ(BRIDGE),
    computer.folder('logs'),
    code,
    room.url,
    'C:\\quit',
  ])
  const machine = async () => (await ana.query(api.machines.list, {}))[0]
  await expect.poll(async () => (await machine())?.online).toBe(true)
  const machineId = (await machine())?.machineId
  if (!machineId) throw new Error('The room lists no machine.')
  expect(await computer.node(BRIDGE, ['run'])).toContain('A bridge is already running')

  const { terminalId } = await ana.mutation(api.runs.start, { machineId, harness: 'shell' })
  if (!terminalId) throw new Error('The run has no terminal.')
  const read = () => ana.query(api.terminals.read, { terminalId })
  await expect.poll(async () => (await read()).text).toContain('>')
  expect(await computer.node(VARLO, ['run-in-terminal', terminalId, 'echo %OS%'])).toContain('Windows_NT')

  writeFileSync(join(computer.drive, 'quit'), '')
  await expect.poll(async () => (await read()).runState, { timeout: 3000 }).toBe('stopped')
  await app
})

/** The room proves itself by the place of its folder, which has another name here. */
async function signIn({ siteUrl, ownerKeyFile }: LocalRoom): Promise<string> {
  const headers = { authorization: `Bearer ${readFileSync(ownerKeyFile, 'utf8').trim()}` }
  const answer = await fetch(`${siteUrl}/local/sign-in`, { method: 'POST', headers, body: JSON.stringify(ANA) })
  return (await answer.json()).token
}
