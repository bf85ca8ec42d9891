import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { startTestHost } from '@varlo/room-host/testing'
import { expect, onTestFinished } from 'vitest'
import { PATIENTLY } from './bridgeInProcess'
import { startTestBridge, type TestBridgeOptions } from './testBridge'

export async function teamOnRealHost() {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  return { host, ...(await makeTeam(host, ['Ana', 'Ben'])) }
}

/** A real room with Ana and Ben in it, and Ana's machine running. */
export async function teamWithBridge(options: TestBridgeOptions = {}) {
  const { host, ana, ben } = await teamOnRealHost()
  // The person's own login shell could print anything.
  const bridge = await startTestBridge(host, ana, { ...options, env: { SHELL: '/bin/sh', ...options.env } })
  const machine = async () => (await ana.query(api.machines.list, {}))[0]
  const machineId = (await machine())?.machineId
  if (!machineId) throw new Error('The room lists no machine.')

  const start = async (command: string) => {
    const { terminalId } = await ana.mutation(api.runs.start, { machineId, harness: 'shell', command })
    if (!terminalId) throw new Error('The run has no terminal.')
    const read = () => ana.query(api.terminals.read, { terminalId })
    return {
      terminalId,
      read,
      printed: (text: string) => expect.poll(async () => (await read()).text, PATIENTLY).toContain(text),
      async ended() {
        await expect.poll(async () => (await read()).status, PATIENTLY).toBe('ended')
        return read()
      },
    }
  }
  return { host, ana, ben, bridge, machineId, machine, start }
}
