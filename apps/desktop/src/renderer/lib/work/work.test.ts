import { expect, it } from 'vitest'
import { boardColumn, lastSeen, offlineMachines, previewTerminal } from './work'

it('a silent machine is offline, unless it is a cloud machine that a run would wake', () => {
  const machines = [
    { machineId: 'here', online: true, lastSeenAt: 7 },
    { machineId: 'gone', online: false },
    { machineId: 'asleep', online: false, cloud: { state: 'stopped' } },
    { machineId: 'silent', online: false, cloud: { state: 'running' } },
  ]
  expect([...offlineMachines(machines)]).toEqual(['gone', 'silent'])
  expect([...lastSeen(machines)]).toEqual([['here', 7]])
  expect(offlineMachines(undefined).size).toBe(0)
})

it("a private run's terminal is never previewed", () => {
  expect(previewTerminal({ terminalId: 'terminal' })).toBe('terminal')
  expect(previewTerminal({ terminalId: 'terminal', private: true })).toBeUndefined()
})

it('a closed task is done even while a run of it works', () => {
  expect(boardColumn({ column: 'working' })).toBe('working')
  expect(boardColumn({ column: 'working', closedAt: 1 })).toBe('done')
})
