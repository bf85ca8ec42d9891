import { expect, it } from 'vitest'
import { api } from '../convex/_generated/api'
import { addAgentWithKey, openWorkshop, refusalOf, terminalOf } from '.'

const tabRef = 'blk_1'
const tab = { tabRef, sessionRef: 'ses_1', session: 'Work', title: 'Logs', command: 'tail -f log' }

async function withVud() {
  const workshop = await openWorkshop()
  await workshop.machine.register(['vud', 'vud-tabs'])
  await workshop.machine.send({ type: 'vud_found', running: true, tabs: [tab], otherTabs: 2 })
  await workshop.machine.take()
  return workshop
}

it("a machine's tabs are seen, shared and unshared only by whoever it belongs to", async () => {
  const { ana, ben, machine, machineId } = await withVud()
  const asked = { machineId, tabRef, access: 'open' } as const
  expect(await refusalOf(ana.query(api.vud.found, { machineId }))).toBe('forbidden')
  expect(await refusalOf(ana.mutation(api.vud.share, asked))).toBe('forbidden')
  expect(await refusalOf(ben.mutation(api.vud.share, { ...asked, tabRef: 'other' }))).toBe('not_found')
  const { terminalId } = await ben.mutation(api.vud.share, asked)
  expect(await ben.mutation(api.vud.share, asked)).toEqual({ terminalId })
  expect((await ben.query(api.vud.found, { machineId })).tabs).toMatchObject([
    { shared: true, terminalId, kind: 'tab' },
  ])

  await ana.mutation(api.terminals.takeWheel, { terminalId })
  expect(await refusalOf(ana.mutation(api.vud.stopSharing, { terminalId }))).toBe('forbidden')
  await machine.send({ type: 'terminal_size', terminalId, cols: 100, rows: 30 })
  await ana.mutation(api.terminals.resize, { terminalId, cols: 60, rows: 20 })
  expect((await ana.query(api.terminals.get, { terminalId })).size).toEqual({ cols: 100, rows: 30 })
})

it("an agent that may only read and drive sees and shares nothing of its person's machine", async () => {
  const { room, ben, machine, machineId } = await withVud()
  await machine.send({ type: 'spaces_found', spaces: [{ spaceRef: 'local:a', name: 'Staging' }] })
  const { call } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read', 'terminals.drive', 'spaces.drive'])
  for (const [fn, args] of Object.entries({
    'vud.found': {},
    'vud.share': { tabRef, access: 'open' },
    'spaces.share': { spaceRef: 'local:a', access: 'open' },
  })) {
    expect(await call(fn, { machineId, ...args })).toMatchObject({
      message: expect.stringContaining('machines.manage'),
    })
  }
})

it.each([
  ['claude-code', "Don't $(stop)", `claude 'Don'\\''t $(stop)'`],
  ['claude-code', '--dangerously-skip-permissions', "claude ' --dangerously-skip-permissions'"],
  ['codex', '!rm -r tides', "codex ' !rm -r tides'"],
  ['codex', 'logout', "codex ' logout'"],
  ['hermes-agent', 'Fix it', "hermes chat --query 'Fix it'"],
  ['opencode', ' ', 'opencode'],
])('a run of %s in Vud takes the prompt %s as one word', async (harness, prompt, command) => {
  const { cleo, machine, machineId } = await withVud()
  await cleo.mutation(api.runs.start, { machineId, via: 'vud', harness, prompt })
  expect(await machine.take()).toMatchObject([{ type: 'start_terminal', inVud: true, command }])
})

it('a run needs Vud to be running, and is stopped rather than unshared', async () => {
  const { ben, machine, machineId } = await withVud()
  const start = { machineId, via: 'vud', harness: 'shell' } as const
  const terminalId = terminalOf(await ben.mutation(api.runs.start, start))
  expect(await refusalOf(ben.mutation(api.vud.stopSharing, { terminalId }))).toBe('conflict')
  await machine.send({ type: 'vud_found', running: false, tabs: [], otherTabs: 0 })
  expect(await refusalOf(ben.mutation(api.runs.start, start))).toBe('conflict')
})
