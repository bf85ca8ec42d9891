import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import type { Adapter } from './adapters'
import type { ThreadControl } from './adapters/threadTypes'
import { CuaCliHost } from './spaces/cuaCliHost'
import { SpaceGateway } from './spaces/gateway'
import { bridgeInProcess, OWNER, PATIENTLY } from './testing/bridgeInProcess'
import { temporaryFolder } from './testing/temporaryFolder'

const run = (runId: string) => ({ type: 'start_thread', runId, harness: 'codex', startedBy: OWNER })

/** T3 Code, Vud and Cua are there, but answer nothing until they are told to. */
async function withHangingPrograms() {
  const executable = join(temporaryFolder(), 'hangs')
  writeFileSync(executable, '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 })
  let answer = () => {}
  const late = new Promise<never>((_resolve, reject) => (answer = () => reject(new Error('Late.'))))
  const starts = vi.fn(() => late)
  const hangs = () => new Promise<never>(() => {})
  const threads: ThreadControl = { start: starts, stop: hangs, answer: hangs, interrupt: hangs }
  const t3: Adapter = { name: 't3code', executable, matches: () => false, startBridge: () => ({ close() {}, threads }) }
  const setting = await bridgeInProcess({
    adapters: [t3],
    vud: { executable },
    spaces: { host: new CuaCliHost({ executable }), gateway: new SpaceGateway({ port: 0 }), onError() {} },
  })
  const order = (fields: object) => setting.link.handler({ v: 1, ...fields }, true)
  return { ...setting, starts, order, answer }
}

it('keys and stops wait for no other program', async () => {
  const { start, order, output, sentOf, starts } = await withHangingPrograms()
  await start('t', 'stty raw -echo; echo ready; cat')
  await order(run('a'))
  await order({
    type: 'start_terminal',
    terminalId: 'v',
    inVud: true,
    startedBy: OWNER,
    usesSlot: false,
    access: 'watch',
  })
  await order({ type: 'interrupt_thread', threadRef: 'b', from: OWNER })
  await order({ type: 'share_space', spaceId: 's', spaceRef: 'local:a', sharedBy: OWNER, access: 'watch' })
  await order({ type: 'input', terminalId: 't', from: OWNER, data: 'x' })
  await expect.poll(() => output('t'), { timeout: 1000 }).toContain('x')
  await order({ type: 'stop_sharing' })
  await expect.poll(() => sentOf('terminal_ended'), { timeout: 1000 }).toMatchObject([{ terminalId: 't' }])
  expect(starts).toHaveBeenCalledOnce()
})

it('a stop that overtakes its start cancels it', async () => {
  const { order, sentOf, starts, answer } = await withHangingPrograms()
  await order(run('a'))
  await order(run('b'))
  await order({ type: 'stop_thread', threadRef: 'b' })
  answer()
  await expect
    .poll(() => sentOf('thread_start_failed'), PATIENTLY)
    .toMatchObject([
      { runId: 'a', reason: 'launch_failed' },
      { runId: 'b', reason: 'It was stopped before it started.' },
    ])
  expect(starts).toHaveBeenCalledOnce()
})
