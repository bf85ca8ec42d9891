import { api } from '@varlo/backend/api'
import { isRecord } from '@varlo/protocol'
import { expect, it, onTestFinished, vi } from 'vitest'
import { DEFAULT_LIMITS } from '../config'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { teamOnRealHost } from '../testing/teamWithBridge'
import { ConvexLink, HEARTBEAT_MS } from './convexLink'
import { readPairing } from './pairing'

const FACTS = { hostname: 'bench', os: 'linux' }

async function pairedMachine() {
  const { host, ana } = await teamOnRealHost()
  const { code } = await ana.mutation(api.machines.createPairingCode, { name: 'Bench' })
  const { token } = readPairing(await ConvexLink.pair(host.url, { code, ...FACTS }))
  const machine = async () => (await ana.query(api.machines.list, {}))[0]

  function listen({ afterSeq = 0, failsOn = '' } = {}) {
    const seen = { types: [] as unknown[], cursors: [] as number[], errors: [] as unknown[] }
    const onCursor = async (cursor: number) => seen.cursors.push(cursor)
    const link = new ConvexLink(host.url, token, { afterSeq, onCursor, onError: (error) => seen.errors.push(error) })
    onTestFinished(() => link.close())
    link.onMessage(async (message) => {
      const type = isRecord(message) && message.type
      seen.types.push(type)
      if (type === failsOn) throw new Error('It failed.')
    })
    return { link, seen }
  }
  return { host, ana, token, machine, listen }
}

it('stops at a message that fails, and the next link begins with that one', async () => {
  const { host, ana, token, machine, listen } = await pairedMachine()
  const sender = new ConvexLink(host.url, token)
  await sender.send({ v: 1, type: 'register_machine', ...FACTS, bridgeVersion: '0', tools: [], limits: DEFAULT_LIMITS })
  await sender.close()
  await expect(sender.send({ v: 1, type: 'bridge_features', features: [] })).rejects.toThrow('Roda link is closed')
  const { machineId } = (await machine()) ?? expect.unreachable()
  await ana.mutation(api.machines.stopSharing, { machineId })
  await ana.mutation(api.machines.resumeSharing, { machineId })

  const { seen: first } = listen({ failsOn: 'stop_sharing' })
  await expect.poll(() => first.errors, PATIENTLY).toHaveLength(1)
  const { seen: second } = listen({ afterSeq: 1 })
  await expect.poll(() => second.cursors, PATIENTLY).toEqual([2, 3])
  expect(first).toEqual({ types: ['zozu_features', 'stop_sharing'], cursors: [1], errors: [new Error('It failed.')] })
  expect(second.types).toEqual(['stop_sharing', 'resume_sharing'])

  // What was acknowledged is gone from the room, whatever cursor asks.
  await ana.mutation(api.machines.stopSharing, { machineId })
  await expect.poll(() => second.cursors, PATIENTLY).toEqual([2, 3, 4])
  const { messages } = await host.anonymous.query(api.bridge.inbox, { token, afterSeq: 0 })
  expect(messages.filter(({ seq }) => seq < 4)).toEqual([])
})

it('brings its machine online with a beat, until it falls silent', async () => {
  const { machine, listen } = await pairedMachine()
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { link } = listen()
  expect(await machine()).toMatchObject({ online: false })
  vi.advanceTimersByTime(HEARTBEAT_MS)
  link.fallSilent()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  await expect.poll(machine, PATIENTLY).toMatchObject({ online: true })
})
