import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { terminalOf } from '@varlo/backend/testing'
import { expect, it, vi } from 'vitest'
import { startVud } from '../../../../stand-ins/vud/testing'
import { localRequest } from '../local/localClient'
import { bridgeInProcess, OWNER, PATIENTLY, TEAMMATE } from '../testing/bridgeInProcess'
import { teamWithVud } from '../testing/teamWithVud'
import { temporaryFolder } from '../testing/temporaryFolder'
import { BRIDGE_PROGRAM, testComputer } from '../testing/testBridge'
import { REPLAY_BYTES, Replay } from './replay'

const soon = <Value>(read: () => Value) => expect.poll(read, PATIENTLY)

it('a tab is shared with its screen, size and status, takes keys from both sides, and outlives its sharing', async () => {
  const { ana, bridge, machineId, vud, openTab, found, read } = await teamWithVud()
  vud.addTab({ session: vud.addSession('Private'), title: 'Mail', program: ['cat'] })
  const tab = await openTab('Notes', 'sh', '-c', 'echo earlier; while read line; do echo "got $line."; done; exit 2')
  expect(await found()).toMatchObject({ running: true, otherTabs: 1, tabs: [{ session: 'Varlo Roda', shared: false }] })
  tab.setStatus({ state: 'blocked', kind: 'permission', msg: 'Push?' })
  const { terminalId } = await ana.mutation(api.vud.share, { machineId, tabRef: tab.id, access: 'watch' })
  const shown = () => ana.query(api.terminals.get, { terminalId })
  await soon(shown).toMatchObject({ status: 'live', inVud: 'tab', title: 'Notes', size: { cols: 100, rows: 30 } })
  const { runId } = await shown()
  await soon(() => ana.query(api.runs.get, { runId })).toMatchObject({
    prompt: { kind: 'question', text: 'Push? Answer it in the terminal.' },
  })
  tab.setStatus({ state: 'working' })
  await soon(() => read(terminalId)).toMatchObject({ runState: 'working' })
  expect(await localRequest(bridge.socketPath, { type: 'busy' })).toEqual({ terminals: 0 })

  await ana.mutation(api.terminals.claimReplies, { terminalId, screenId: 'screen' })
  await ana.mutation(api.terminals.input, { terminalId, data: '\x1b[1;1R', reply: true, screenId: 'screen' })
  await ana.mutation(api.terminals.input, { terminalId, data: 'room\r' })
  await soon(() => tab.screen).toContain('got room.')
  tab.type('tab\r')
  await soon(async () => (await read(terminalId)).text).toMatch(/earlier.*got room.*got tab/s)
  await ana.mutation(api.terminals.resize, { terminalId, cols: 70, rows: 20 })
  await soon(shown).toMatchObject({ size: { cols: 70, rows: 20 } })

  await ana.mutation(api.vud.stopSharing, { terminalId })
  await soon(shown).toMatchObject({ status: 'ended' })
  tab.type('alone\r')
  await soon(() => tab.screen).toContain('got alone.')
  expect((await read(terminalId)).text).not.toContain('alone')

  // From the computer it goes by the same name each time.
  const shareHere = async () => {
    expect((await bridge.command(['share-vud', 'notes'])).stdout).toBe(`Sharing Vud tab ${tab.id}\n`)
    return (await found()).tabs[0]?.terminalId ?? expect.fail()
  }
  await shareHere()
  expect((await bridge.command(['share-vud', tab.id.slice(-4)])).stderr).toContain('That Vud tab is already shared.')
  expect((await bridge.command(['vud-tabs'])).stdout).toMatch(/Varlo Roda \/ Notes .* {2}\(shared\)/)
  await bridge.command(['unshare-vud', tab.id])
  const again = await shareHere()
  tab.type('\x04')
  await soon(() => read(again)).toMatchObject({
    status: 'ended',
    exitCode: 2,
    text: expect.stringContaining('got alone.'),
  })
})

it('a run opens a tab of its own, and the two end together', async () => {
  const { ana, ben, bridge, machineId, machine, vud, read } = await teamWithVud()
  await soon(machine).toMatchObject({ vud: { available: true, running: true } })
  const start = async (command: string, title?: string) => {
    const started = await ben.mutation(api.runs.start, { machineId, via: 'vud', harness: 'shell', command, title })
    await soon(async () => (await read(terminalOf(started))).text).toContain('up 1')
    return { ...started, read: () => read(terminalOf(started)), tab: vud.tabs.at(-1) ?? expect.fail() }
  }
  const short = await start('echo up $NO_COLOR; exit 3', '--window x')
  await soon(short.read).toMatchObject({ status: 'ended', exitCode: 3, runState: 'failed' })

  vud.confirmsTabs = false
  const closed = await start('echo up 1; sleep 60', '- -')
  vud.confirmsTabs = true
  closed.tab.close()
  await soon(closed.read).toMatchObject({ status: 'ended', runState: 'stopped' })

  const stopped = await start('echo up 1; exec sleep 60')
  expect((await bridge.command(['unshare-vud', stopped.tab.id])).stderr).toContain('Stop the run in the room instead.')
  await ana.mutation(api.runs.stop, { runId: stopped.runId })
  await soon(() => stopped.tab.exitCode).toBe(129)

  const orphan = await start('echo up 1; exec sleep 60')
  bridge.child.kill('SIGKILL')
  await soon(() => orphan.tab.exitCode).toBe(129)
  expect([vud.sessions.length, ...vud.tabs.map(({ title }) => title)]).toEqual([1, 'window x', 'Run', 'Run', 'Run'])
})

it("a person's tab works without a bridge, and finds one that comes later", async () => {
  const { bridge, found, openTab } = await teamWithVud()
  const tab = await openTab('Echo', 'sh', '-c', 'read line; stty -opost; printf "a\\nb$line"; cat')
  bridge.child.kill()
  await bridge.ended
  tab.type('c\r')
  await soon(() => tab.screen).toContain('a\nbc')
  await bridge.run()
  await soon(async () => (await bridge.command(['vud-tabs'])).stdout).toContain(tab.id)
  await soon(found).toMatchObject({ tabs: [{ tabRef: tab.id }] })
})

it('a run starts nothing in a tab whose bridge is gone', async () => {
  const vud = await startVud()
  const program = [process.execPath, BRIDGE_PROGRAM, 'vud-host', '--terminal', 't', '--', 'echo', 'started']
  const tab = vud.addTab({ session: vud.addSession('Work'), title: 'Run', program, env: testComputer().env })
  await soon(() => tab.exitCode).toBe(1)
  expect(tab.screen.trim()).toBe("Varlo Roda's bridge isn't running on this machine, so this run can't start.")
})

it("a tab's bash leaves its history file whole", async () => {
  const vud = await startVud()
  const HISTFILE = join(temporaryFolder(), 'history')
  writeFileSync(HISTFILE, 'ls\n'.repeat(600))
  const program = [process.execPath, BRIDGE_PROGRAM, 'vud-host', '--command', 'echo exit | bash --norc -i']
  const env = { ...testComputer().env, HISTFILE }
  const tab = vud.addTab({ session: vud.addSession('Work'), title: 'Shell', program, env })
  await soon(() => tab.exitCode).toBe(0)
  expect(readFileSync(HISTFILE, 'utf8')).toContain('ls\n'.repeat(600))
})

it('a start is refused for each reason, and a tab that never connects is closed', async () => {
  const vud = await startVud()
  const option = { executable: vud.env.VARLO_VUD, bridgeCommand: ['sh', '-c', 'sleep 60'], openWaitMs: 500 }
  const limits = { mostOpenAccess: 'suggest', slots: 0, longestProfileMs: 60_000 } as const
  const { start, tell, sentOf } = await bridgeInProcess({ vud: option, env: vud.env, limits })
  await start('a', 'true', { inVud: true, startedBy: TEAMMATE })
  await start('b', 'true', { inVud: true, profileId: 'p' })
  await start('c', 'true', { inVud: true, startedBy: TEAMMATE, accountable: OWNER })
  await start('d', 'true', { inVud: true })
  await vi.waitFor(() => expect(vud.tabs).toMatchObject([{ exitCode: expect.any(Number) }]), PATIENTLY)
  await tell('share_vud_tab', { terminalId: 'e', tabRef: 'none', sharedBy: OWNER, access: 'watch' })
  vud.isRunning = false
  await start('f', 'true', { inVud: true })
  expect(sentOf('terminal_start_failed').map(({ reason }) => reason)).toEqual([
    ...['owner_only', 'profile_not_supported', 'no_free_slot'],
    ...['vud_tab_failed', 'vud_tab_not_found', 'vud_unavailable'],
  ])
})

it('the replay of a long output is bounded, and begins with a whole line', () => {
  const replay = new Replay()
  const line = `${'😀'.repeat(100)}\n`
  for (let count = 0; count < 3000; count++) {
    replay.add(line)
    if (count % 50 !== 0 && count !== 1307) continue
    expect(Buffer.byteLength(replay.recent())).toBeLessThanOrEqual(REPLAY_BYTES)
    expect(replay.recent().startsWith(line)).toBe(true)
  }
})
