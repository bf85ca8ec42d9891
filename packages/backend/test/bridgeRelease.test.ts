import { execFile } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseEnv, promisify } from 'node:util'
import { startTestHost } from '@varlo/room-host/testing'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { startCloud } from '../../../stand-ins/cloud/testing'
import { startDownloads } from '../../../stand-ins/downloads/testing'
import { api } from '../convex/_generated/api'
import { installCommand, installLine, pairCommand, pathLine } from '../convex/lib/bridgeInstall'
import { makeTeam, terminalOf } from '.'

const ROOT = fileURLToPath(new URL('../../..', import.meta.url))
const RELEASE = join(ROOT, 'dist/release')
const PATIENCE = { timeout: 40_000 }
const run = promisify(execFile)

beforeAll(() => run(process.execPath, ['scripts/build.mjs', 'release'], { cwd: ROOT }).then(() => {}), 120_000)

async function roomWithRelease() {
  const downloads = await startDownloads(RELEASE)
  const settings = parseEnv(readFileSync(join(RELEASE, 'settings.env'), 'utf8'))
  const host = await startTestHost({
    env: { ...settings, VARLO_BRIDGE_TARBALL_URL: `${downloads.url}/varlo-bridge.tgz` },
  })
  onTestFinished(() => host.stop())
  return { host, downloads, ...(await makeTeam(host, ['Ana'])) }
}

it("installs into an empty home by the dialog's own commands, but not with another hash", async () => {
  const { host, downloads, ana } = await roomWithRelease()
  const home = mkdtempSync(join(tmpdir(), 'varlo-home-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const paste = (line: string | null) =>
    run('bash', ['-c', line ?? 'false'], { cwd: home, env: { ...downloads.env, HOME: home } })
  const release = (await ana.query(api.machines.bridgeRelease, {})) ?? expect.fail()

  await expect(paste(installLine('linux', release.url, '0'.repeat(64)))).rejects.toThrow('did NOT match')
  expect(readdirSync(home)).toEqual(['varlo-bridge.tgz'])

  await paste(installCommand('linux', release))
  await paste(pathLine('linux'))
  const { code } = await ana.mutation(api.machines.createPairingCode, { name: 'Shed' })
  await paste(`. ~/.bashrc; ${pairCommand('varlo-bridge', code, host.url)}`)
  expect(await ana.query(api.machines.list, {})).toMatchObject([{ name: 'Shed' }])
  expect(existsSync(join(home, 'varlo-bridge.tgz'))).toBe(false)
})

it('boots on a cloud machine, which keeps its disk over a stop and wakes for a run', async () => {
  const { host, downloads, ana } = await roomWithRelease()
  const cloud = await startCloud({ boxEnv: downloads.env })
  await host.setEnv(cloud.roomSettings)
  const id = await ana.mutation(api.cloudMachines.create, { name: 'pier', vcpus: 2 })
  const state = async () => (await ana.query(api.machines.list, {}))[0]?.cloud?.state
  async function inShell(command: string) {
    const terminalId = terminalOf(await ana.mutation(api.runs.start, { ...id, harness: 'shell', command }))
    await expect.poll(() => ana.query(api.terminals.get, { terminalId }), PATIENCE).toMatchObject({ exitCode: 0 })
  }

  await inShell('test -z "$BOOT_CODE" && touch ~/kept')
  expect(await state()).toBe('running')
  await ana.mutation(api.cloudMachines.stop, id)
  await expect.poll(state, PATIENCE).toBe('stopped')
  await inShell('test -f ~/kept')
  await ana.mutation(api.cloudMachines.remove, id)
  await expect.poll(state, PATIENCE).toBeUndefined()
})

it('puts nothing into a command that a shell could read as more than a word', () => {
  expect(pairCommand('varlo-bridge', 'AB; rm', 'https://a.example/$(x)')).toBe(
    'echo <pairing code> | varlo-bridge pair --url <your Convex URL>',
  )
  expect(installCommand('macos', { url: "https://a.example/'x", sha256: 'a'.repeat(64), version: null })).toBeNull()
  expect(installLine('windows', 'https://a.example/b.tgz', 'ab')).toMatch(/-ne 'ab'\) \{ throw .*\}; npm\.cmd install/)
})
