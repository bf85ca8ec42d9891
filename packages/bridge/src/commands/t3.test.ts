import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { startT3 } from '../../../../stand-ins/t3/testing'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { teamWithBridge } from '../testing/teamWithBridge'

it('pairs with T3 Code, and shares a thread with the room through a restart until it is unshared', async () => {
  const t3 = await startT3()
  const { ben, bridge } = await teamWithBridge({ env: t3.env })
  const printed = async (...words: string[]) => {
    const { stdout, stderr } = await bridge.command(words)
    return stdout + stderr
  }
  const runs = async () => (await ben.query(api.runs.unfiled, {})).map((run) => [run.title, run.state, !run.endedAt])
  t3.addThread('Tidy \x1b[2Jup', { id: 'one' }).say('wait')
  t3.addThread('Diary', { id: 'two' })
  expect(await printed('t3-share', 'one')).toContain("The bridge isn't paired with T3 Code on this machine")
  expect(await printed('t3-pair', '--url', t3.url)).toContain(
    `${t3.url} (orchestration:read orchestration:operate) until`,
  )

  let running: Pick<typeof bridge, 'child' | 'ended'> = bridge
  const restart = async () => {
    running.child.kill()
    await running.ended
    running = await bridge.run()
  }
  await restart()
  await expect.poll(() => printed('t3-threads'), PATIENTLY).toContain('private  two  Diary (shop, idle)')
  expect(await runs()).toEqual([])
  expect(await printed('t3-share', 'one')).toBe(
    'shared   one  Tidy  [2Jup (shop, working)\nprivate  two  Diary (shop, idle)\n',
  )
  await restart()
  await expect.poll(runs, PATIENTLY).toEqual([[expect.stringContaining('Tidy'), 'working', true]])
  await printed('t3-unshare', 'one')
  await expect.poll(runs, PATIENTLY).toEqual([[expect.any(String), 'stopped', false]])
})
