import { setImmediate } from 'node:timers/promises'
import { ROOM_FEATURES, type RoomFeature, type RunDelivery } from '@varlo/protocol'
import { vi } from 'vitest'
import { localRequests } from '../dispatch'
import { bridgeInProcess } from './bridgeInProcess'
import { temporaryFolder } from './temporaryFolder'

const terminalId = 't'

/** The test plays both the hooks in a terminal and the room, which hands out what `write` has left waiting. */
export async function sessionInProcess({ roomLacks }: { roomLacks?: RoomFeature } = {}) {
  const inProcess = await bridgeInProcess(
    {},
    ROOM_FEATURES.filter((feature) => feature !== roomLacks),
  )
  const { bridge, link, start, tell, sentOf } = inProcess
  const workspace = temporaryFolder()
  await start(terminalId, 'cat', { cwd: workspace })
  const identity = { terminalId, secret: bridge.terminals.find(terminalId)?.secret }

  const waiting: RunDelivery[] = []
  const claimed = new Map<string, RunDelivery[]>()
  const claim = vi.fn<typeof link.claimRunMessages>(async () => {
    const claimId = `c${claimed.size + 1}`
    const deliveries = waiting.splice(0)
    if (deliveries.length > 0) claimed.set(claimId, deliveries)
    return { claimId, deliveries, more: false }
  })
  link.claimRunMessages = claim
  link.answer = (message) => {
    if (message.type !== 'run_message_result' || message.status !== 'released') return
    waiting.unshift(...(claimed.get(message.claimId) ?? []))
  }

  const handlers = localRequests(bridge, async () => {})
  const ask = async (type: string, fields: object = {}, signal = new AbortController().signal) =>
    (await handlers[type]?.({ ...identity, ...fields }, { signal, waitWithoutLimit() {} })) ?? {}

  return {
    ...inProcess,
    workspace,
    claim,
    ask,
    hook: (event: string, payload?: object, signal?: AbortSignal) => ask('hook', { event, payload }, signal),
    async write(text: string, fields: Partial<RunDelivery> = {}) {
      const from = { name: 'Ben', kind: 'person' }
      const labels = {
        deliveryId: text,
        messageId: text,
        place: '#general',
        from,
        accountable: from,
        fromDriver: false,
      }
      waiting.push({ ...labels, text, ...fields })
      await tell('run_messages_waiting', { source: { kind: 'terminal', terminalId } })
      // This room answers at once, so by then a claim that the notice set off is through.
      await setImmediate()
    },
    async results() {
      await bridge.outbox.sent()
      return sentOf('run_message_result').map(({ claimId, status, how }) => [claimId, status, how].join(' ').trim())
    },
  }
}
