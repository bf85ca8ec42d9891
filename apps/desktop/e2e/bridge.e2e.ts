import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { expect, it } from 'vitest'
import { openApp, openHost, SILENT_PAGE, stillRunning } from './support'

async function unpairedApp() {
  const host = await openHost()
  const { ana } = await makeTeam(host, ['Ana'])
  const app = await openApp({ host, bridge: true, env: SILENT_PAGE })
  const newCode = async (name: string) => (await ana.mutation(api.machines.createPairingCode, { name })).code
  const pair = (code: string, replace?: boolean) =>
    app.page.evaluate((given) => varlo?.pairThisComputer?.(given.code, given), { code, replace })
  const online = async () => (await ana.query(api.machines.list, {})).filter((machine) => machine.online)
  const bridgeStarts = () => app.log().match(/\[bridge] started/g)?.length
  return { app, ana, newCode, pair, online, bridgeStarts }
}

it('pairs this computer, and a quit or a crash takes the bridge and its terminals along, also when the window is silent', async () => {
  const { app, ana, newCode, pair, online } = await unpairedApp()
  expect(await app.page.evaluate(() => varlo?.bridgePairing?.())).toEqual({ status: 'unpaired' })
  await pair(await newCode('Studio'))
  await expect.poll(online).toMatchObject([{ name: 'Studio' }])
  const [{ machineId } = expect.fail()] = await online()
  expect(await app.page.evaluate(() => varlo?.bridgePairing?.())).toEqual({ status: 'paired', machineId })

  const found = join(app.computer.folder, 'found')
  const command = `echo $VARLO_BRIDGE_BIN_DIR > ${found}.new; mv ${found}.new ${found}; sleep 600`
  await ana.mutation(api.runs.start, { machineId, harness: 'shell', command })
  await expect.poll(() => existsSync(found)).toBe(true)
  expect(await app.page.evaluate(() => varlo?.restartTerminals?.())).toBe(1)
  const typed = await app.page.evaluate(() => varlo?.bridgeCommand?.())
  expect(typed).toBe(`'${readFileSync(found, 'utf8').trim()}/varlo-bridge'`)
  expect(execFileSync('sh', ['-c', `${typed} --help`], { encoding: 'utf8', env: app.computer.env })).toContain('pair')

  expect(execFileSync(join(readFileSync(found, 'utf8').trim(), 'varlo'), ['--help'], { encoding: 'utf8' })).toContain(
    'login',
  )

  const pids = app.main.processIds()
  expect(await app.quit()).toBe(0)
  expect(Number(/didn't answer in time" waitedMs=(\d+)/.exec(app.log())?.[1])).toBeGreaterThan(1990)
  await expect.poll(() => stillRunning(pids)).toEqual([])

  await app.start()
  await expect.poll(() => app.log('bridge.log').match(/Bridge running\./g)?.length).toBe(2)
  const left = app.main.processIds()
  app.main.child.kill('SIGKILL')
  await expect.poll(() => stillRunning(left)).toEqual([])
})

it('replaces a pairing only when asked to, and keeps the old one when the new one fails', async () => {
  const { app, newCode, pair, online, bridgeStarts } = await unpairedApp()
  await pair(await newCode('First'))
  await expect.poll(online).toMatchObject([{ name: 'First' }])
  const first = await app.page.evaluate(() => varlo?.bridgePairing?.())
  const code = await newCode('Second')

  await expect(pair(code)).rejects.toThrow('This computer is already linked.')
  await expect(pair('WRNG-CODE', true)).rejects.toThrow("Pairing failed. See bridge.log in the app's logs.")
  expect([await app.page.evaluate(() => varlo?.bridgePairing?.()), bridgeStarts()]).toEqual([first, 2])
  await expect.poll(() => app.log('bridge.log')).toContain('Bridge command failed')

  await pair(code, true)
  await expect.poll(async () => (await online()).map(({ name }) => name)).toContain('Second')
})
