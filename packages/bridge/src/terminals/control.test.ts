import { expect, it } from 'vitest'
import { DEFAULT_LIMITS } from '../config'
import { bridgeInProcess, OWNER, TEAMMATE } from '../testing/bridgeInProcess'

const terminalId = 't'

it('lets only the driver type, and moves the wheel only as far as the access allows', async () => {
  const limits = { ...DEFAULT_LIMITS, mostOpenAccess: 'drive' } as const
  const { start, tell, sentOf, printed, output } = await bridgeInProcess({ limits })
  await start(terminalId, 'cat')
  await tell('driver_changed', { terminalId, driver: TEAMMATE })
  await tell('input', { terminalId, from: TEAMMATE, data: 'a' })
  await tell('resize_terminal', { terminalId, from: TEAMMATE, cols: 80, rows: 24 })
  await tell('input', { terminalId, from: OWNER, data: 'b' })
  await tell('change_access', { terminalId, access: 'open' })
  await tell('driver_changed', { terminalId, driver: TEAMMATE })
  await tell('input', { terminalId, from: OWNER, data: 'c' })
  await tell('input', { terminalId, from: TEAMMATE, data: 'd' })
  await tell('driver_changed', { terminalId })
  await tell('input', { terminalId, from: TEAMMATE, data: 'e' })
  await tell('input', { terminalId: 'gone', from: OWNER, data: 'f' })
  await tell('stop_terminal', { terminalId: 'gone' })

  await printed(terminalId, 'd')
  expect(output(terminalId)).toBe('bd')
  expect(sentOf('terminal_ended')).toMatchObject([{ terminalId: 'gone', reason: 'stopped' }])
  expect(sentOf('terminal_access')).toMatchObject([{ access: 'drive' }])
  expect(sentOf('input_rejected').map(({ memberId, reason }) => `${memberId} ${reason}`)).toEqual([
    'ben driver_change_rejected',
    'ben not_driver',
    'ben not_driver',
    'ana not_driver',
    'ben not_driver',
    'ana terminal_not_shared',
  ])
  await expect(tell('change_access', { terminalId, access: 'everything' })).rejects.toThrow('Invalid access')
})

it('resizes within bounds', async () => {
  const { start, tell, printed } = await bridgeInProcess()
  await start(terminalId, 'read _; stty size')
  await tell('resize_terminal', { terminalId, from: OWNER, cols: 10, rows: 1000 })
  await tell('resize_terminal', { terminalId, from: OWNER, cols: Number.NaN, rows: 30 })
  await tell('input', { terminalId, from: OWNER, data: '\r' })
  await printed(terminalId, '200 20')
})

it('takes an answer only from the driver, for the open approval, once', async () => {
  const { bridge, start, tell, sentOf } = await bridgeInProcess()
  await start(terminalId, 'cat')
  const [terminal] = bridge.terminals.all()
  const asked = terminal?.approvals.ask(
    { prompt: { kind: 'approval', text: 'May I?' }, isFromSubagent: false },
    new AbortController().signal,
  )
  await bridge.outbox.sent()
  const open = sentOf('run_state_changed').at(-1)?.prompt?.promptId ?? ''
  const answer = (from: object, promptId: string) =>
    tell('answer_prompt', { source: { kind: 'terminal', terminalId }, from, promptId, answer: 'allow' })
  await answer(TEAMMATE, open)
  await answer(OWNER, 'older')
  await answer(OWNER, open)
  await answer(OWNER, open)
  expect(await asked).toBe('allow')
  expect(sentOf('input_rejected').map(({ reason }) => reason)).toEqual([
    'not_driver',
    'stale_prompt',
    'no_pending_approval',
  ])
})

it('reports a signal as a shell would, and a stop without the exit that follows it', async () => {
  const { bridge, start, tell, ended } = await bridgeInProcess()
  await start('signalled', 'kill -TERM $$')
  expect(await ended('signalled')).toMatchObject({ reason: 'exited', exitCode: 143 })

  await start(terminalId, 'cat')
  const exited = bridge.terminals.find(terminalId)?.exited
  await tell('stop_terminal', { terminalId })
  await exited
  await bridge.outbox.sent()
  expect(await ended(terminalId)).toEqual({ v: 1, type: 'terminal_ended', terminalId, reason: 'stopped' })
  expect(bridge.terminals.busyTerminals).toBe(0)
})
