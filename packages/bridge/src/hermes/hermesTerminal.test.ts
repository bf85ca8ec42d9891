import { existsSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { expect, it, vi } from 'vitest'
import { startHermesGateway } from '../../../../stand-ins/hermes/testing'
import { startClaudeRun } from '../testing'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { teamWithHermes } from '../testing/teamWithFollowed'

// The built bridge, a real room, and the stand-in for Hermes Agent with its gateway.

vi.setConfig({ testTimeout: 90_000 })

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)
const wordOf = ({ how, text }: { how: string; text: string }) => `${how} ${/\) (\w+)$/m.exec(text)?.[1]}`
const launcherIn = (text: string) => /answer a message with:\n'(.*)' reply/.exec(text)?.[1] ?? ''

it('reports its state, hears the room, and answers through a launcher that goes with its terminal', async () => {
  const { ana, ben, home, runId, type, write, becomes, deliveries } = await teamWithHermes()
  const messageId = await write('early')
  const { waitFor, all } = await startHermesGateway(home)
  const launcher = launcherIn((await waitFor('heard')).text)
  expect(statSync(launcher).mode & 0o777).toBe(0o700)
  await becomes('done')

  await type('ask rm x')
  await becomes('waiting', { kind: 'question', text: 'Allow rm x? Answer it in the terminal.' })
  await write('midway')
  await waitFor('heard', 1)
  await type('y')
  await becomes('done')
  await type(`run '${launcher}' reply ${messageId} "It's done"`)
  await waitFor('ran')
  expect(await ben.query(api.messages.replies, { messageId })).toMatchObject([{ body: "It's done" }])

  await type('/new')
  await type('clarify Which?')
  await becomes('waiting', { text: 'Which? Answer it in the terminal.' })
  await write('later')
  expect((await waitFor('heard', 2)).sessionId).not.toBe(all('heard')[0]?.sessionId)
  expect(all('heard').map(wordOf)).toEqual(['submit early', 'steer midway', 'steer later'])
  await expect.poll(deliveries, PATIENTLY).toEqual(['next_turn', 'mid_task', 'mid_task'])
  await ana.mutation(api.runs.stop, { runId })
  await expect.poll(() => existsSync(launcher), PATIENTLY).toBe(false)
})

it('submits what a turn refuses or cannot take, once, also when no answer comes', async () => {
  const { ana, machineId, home, runId, type, write, becomes, deliveries } = await teamWithHermes()
  const { waitFor, all } = await startHermesGateway(home)
  for (const line of ['refuse steer', 'mute submit', 'wait']) await type(line)
  await waitFor('typed', 2)
  await becomes('working')
  await write('once')
  await expect.poll(deliveries, PATIENTLY).toEqual(['next_turn'])

  writeFileSync(join(home, 'a.png'), PICTURE)
  const writer = await startClaudeRun(ana, { machineId })
  await writer.type(`run varlo-bridge say --in "#general" --file ${join(home, 'a.png')} '${runToken(runId)}'`)
  expect((await waitFor('heard', 1)).images).toEqual([expect.stringMatching(/a\.png$/)])
  expect(all('heard').map(({ how }) => how)).toEqual(['submit', 'submit'])
})

it('delivers nothing while the gateway is gone, and then knows nothing of the turn that ended meanwhile', async () => {
  const { ana, runId, home, type, write, becomes, deliveries } = await teamWithHermes()
  let gateway = await startHermesGateway(home)
  await type('wait')
  await becomes('working')
  await gateway.kill('SIGKILL')
  gateway = await startHermesGateway(home)
  await becomes('unknown')

  await gateway.kill('SIGKILL')
  await write('meanwhile')
  expect(await ana.query(api.runs.inbox, { runId })).toMatchObject({ waiting: 1 })
  gateway = await startHermesGateway(home)
  await expect.poll(deliveries, PATIENTLY).toEqual(['next_turn'])
  expect(gateway.all('heard').map(wordOf)).toEqual(['submit meanwhile'])
})
