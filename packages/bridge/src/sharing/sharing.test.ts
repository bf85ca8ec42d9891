import { isRunning } from '@varlo/protocol/node/isRunning'
import { expect, it } from 'vitest'
import { DEFAULT_LIMITS } from '../config'
import { shareTerminal } from '../terminals/start'
import { bridgeInProcess, OWNER, PATIENTLY } from '../testing/bridgeInProcess'
import { setLimits, stopSharing } from './sharing'

it.each([
  [['stop_sharing', 'resume_sharing'], true],
  [['here', 'resume_sharing'], false],
  [['here', 'stop_sharing', 'resume_sharing'], false],
  [['stop_sharing', 'here', 'resume_sharing'], false],
  [['unlink', 'resume_sharing'], false],
])('after %j terminals start: %s', async (steps, starts) => {
  const { bridge, tell, start, sentOf } = await bridgeInProcess()
  for (const step of steps) await (step === 'here' ? stopSharing(bridge) : tell(step))
  await start('t', 'cat')
  expect(sentOf('terminal_start_failed').map(({ reason }) => reason)).toEqual(starts ? [] : ['sharing_stopped'])
})

it("a stop kills the room's terminals and only hides the person's own, which the close then ends", async () => {
  const { bridge, tell, start, output, printed, ended, sentOf } = await bridgeInProcess()
  const command = 'echo $$ is up; exec cat'
  const { localRef: own } = await shareTerminal(bridge, { command })
  await start('theirs', command)
  await Promise.all([printed(own, 'up'), printed('theirs', 'up')])
  const runs = (id: string) => isRunning(Number.parseInt(output(id), 10))

  await tell('stop_sharing')
  expect([await ended(own), await ended('theirs')]).toMatchObject([{ reason: 'stopped' }, { reason: 'stopped' }])
  await expect.poll(() => runs('theirs'), PATIENTLY).toBe(false)
  await expect(shareTerminal(bridge, {})).rejects.toThrow('Sharing has stopped.')
  await tell('input', { terminalId: own, from: OWNER, data: 'unanswered' })
  await tell('resume_sharing')
  await tell('input', { terminalId: own, from: OWNER, data: 'refused' })
  expect(sentOf('input_rejected')).toMatchObject([{ reason: 'terminal_not_shared' }])
  expect(runs(own)).toBe(true)

  await bridge.close()
  await expect.poll(() => runs(own), PATIENTLY).toBe(false)
  expect(sentOf('terminal_ended')).toHaveLength(2)
})

it('lower limits bring access down, higher ones raise nothing, and bad ones change nothing', async () => {
  const open = { ...DEFAULT_LIMITS, mostOpenAccess: 'open' } as const
  const { bridge, start, link } = await bridgeInProcess({ limits: open })
  await start('wide', 'cat', { access: 'open' })
  await start('narrow', 'cat', { access: 'watch' })
  link.sent.length = 0
  await setLimits(bridge, { ...open, mostOpenAccess: 'watch' })
  await setLimits(bridge, open)
  await expect(setLimits(bridge, { ...open, slots: -1 })).rejects.toThrow('Invalid local limits')
  await bridge.outbox.sent()
  expect(link.sent).toMatchObject([
    { type: 'terminal_access', terminalId: 'wide', access: 'watch' },
    { type: 'limits_changed' },
    { type: 'limits_changed', limits: open },
  ])
})

it('new limits hold at once, also while the room is out of reach', async () => {
  const { bridge, start, link } = await bridgeInProcess()
  await start('terminal', 'cat', { access: 'suggest' })
  link.answer = () => new Promise(() => {})
  await setLimits(bridge, { ...DEFAULT_LIMITS, mostOpenAccess: 'watch' })
  expect(bridge.terminals.find('terminal')?.access).toBe('watch')
})
