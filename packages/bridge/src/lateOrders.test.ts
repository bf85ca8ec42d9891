import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import type { HostCaller, TestHost } from '@varlo/room-host/testing'
import { expect, it } from 'vitest'
import { bridgeInProcess, OWNER, PATIENTLY, TEAMMATE } from './testing/bridgeInProcess'
import { CLAUDE_ENV, startClaudeRun } from './testing/claudeRun'
import { slowLine } from './testing/slowLine'
import { teamOnRealHost } from './testing/teamWithBridge'
import { startTestBridge, type TestBridgeOptions } from './testing/testBridge'

/** After this long the room takes another answer. */
const ANSWER_LOST_AFTER_MS = 15_000

/** A computer on which Claude Code asks to touch `allowed`, and a terminal keeps what is typed. */
async function computerAtWork(host: TestHost, member: HostCaller, options: TestBridgeOptions) {
  const bridge = await startTestBridge(host, member, { ...options, env: { ...CLAUDE_ENV, SHELL: '/bin/sh' } })
  const machines = await member.query(api.machines.list, {})
  const { machineId } = machines.find((machine) => machine.machineId === bridge.machineId) ?? expect.unreachable()
  const shell = async (command: string) => {
    const { terminalId } = await member.mutation(api.runs.start, { machineId, harness: 'shell', command })
    return terminalId ?? expect.unreachable()
  }
  const made = (name: string) => expect.poll(() => existsSync(join(bridge.folder, name)), PATIENTLY).toBe(true)
  const terminalId = await shell('cat >> typed')
  await made('typed')
  const { runId, type, waitFor } = await startClaudeRun(member, { machineId })
  await type('ask touch allowed')
  const promptId = async () => (await member.query(api.runs.get, { runId }))?.prompt?.promptId ?? ''
  await expect.poll(promptId, PATIENTLY).not.toBe('')
  const asked = await promptId()
  return {
    bridge,
    made,
    shell,
    type: (data: string) => member.mutation(api.terminals.input, { terminalId, data }),
    typed: () => readFileSync(join(bridge.folder, 'typed'), 'utf8'),
    answer: (answer: 'allow' | 'deny') => member.mutation(api.inbox.answer, { runId, promptId: asked, answer }),
    decision: () => waitFor('decision'),
    run: () => member.query(api.runs.get, { runId }),
  }
}

it('a computer that was halted or cut off does what is wanted now, not what was typed and allowed before', async () => {
  const { host, ana } = await teamOnRealHost()
  const line = slowLine()
  const computers = await Promise.all([
    computerAtWork(host, ana, { name: 'Laptop' }),
    computerAtWork(host, ana, { name: 'Bench', through: line.to }),
  ])
  const onBoth = (act: (computer: (typeof computers)[number]) => unknown) => Promise.all(computers.map(act))
  const [halted] = computers

  halted.bridge.child.kill('SIGSTOP')
  line.cut()
  await onBoth(async ({ answer, type }) => {
    await answer('allow')
    await type('cd build\r')
  })
  await sleep(ANSWER_LOST_AFTER_MS)
  await onBoth(async ({ answer, type, shell }) => {
    await type('rm -r *\r')
    await answer('deny')
    await shell('touch started')
  })
  await sleep(1000)
  halted.bridge.child.kill('SIGCONT')
  line.mend()

  await onBoth(async ({ made, type, typed, decision, run }) => {
    await made('started')
    await type('ls\r')
    await expect.poll(typed, PATIENTLY).toBe('ls\n')
    expect(await decision()).toMatchObject({ behavior: 'deny' })
    await expect.poll(run, PATIENTLY).toMatchObject({ state: 'done', lastAnswer: { answer: 'deny' } })
  })
})

it('refuses each late order by itself, but of many keys only the first', async () => {
  const { link, bridge, start, tell, sentOf, printed } = await bridgeInProcess()
  await start('shell', 'read line; echo "got $line"')
  const comeLate = (type: string, fields: object) => link.handler({ v: 1, type, from: OWNER, ...fields }, true, true)
  const type = (data: string, from = OWNER) => comeLate('input', { terminalId: 'shell', data, from })
  for (const key of 'rm -r *\r') await type(key)
  await type('ls\r', TEAMMATE)
  for (const actionId of ['one', 'two']) {
    await comeLate('space_action', { spaceId: 'desk', actionId, action: { kind: 'type', text: 'x' } })
  }
  await comeLate('interrupt_thread', { threadRef: 'thread' })
  await bridge.outbox.sent()
  const refused = sentOf('input_rejected').map(({ terminalId, memberId }) => `${terminalId} ${memberId}`)
  expect(refused.toSorted()).toEqual(['shell ana', 'shell ben', 'thread ana'])
  expect(sentOf('space_action_result').map(({ actionId, ok }) => ({ actionId, ok }))).toEqual([
    { actionId: 'one', ok: false },
    { actionId: 'two', ok: false },
  ])

  await tell('input', { terminalId: 'shell', from: OWNER, data: 'now\r' })
  await printed('shell', 'got now')
  await type('x')
  await bridge.outbox.sent()
  expect(sentOf('input_rejected')).toHaveLength(4)
})
