import { beforeEach, expect, it, vi } from 'vitest'
import type { Desktop } from '../../../shared/desktopInterface'
import { memoryStorage } from '../../testing/memoryStorage'
import { AnalyticsClient } from './analyticsClient'

const ANA = { memberId: 'ana', teamId: 'kelp' }
const BEN = { memberId: 'ben', teamId: 'kelp' }

let consent: { enabled: boolean; deviceId: string }
beforeEach(() => {
  consent = { enabled: true, deviceId: 'first' }
  const { read, write } = memoryStorage()
  vi.stubGlobal('localStorage', { getItem: read, setItem: write })
})

/** A page of the window, with all that its library is told. */
function openPage() {
  const told: string[] = []
  const desktop: Desktop = {
    analyticsState: async () => ({ ...consent }),
    setAnalyticsEnabled: async (enabled) => void Object.assign(consent, { enabled }),
    analyticsIdentify: async (_identity, deviceId) => void (deviceId && Object.assign(consent, { deviceId })),
  }
  const client = new AnalyticsClient(desktop, async () => (anonymousId) => {
    told.push(`start ${anonymousId ?? 'as before'}`)
    return {
      capture: (name) => told.push(name),
      identify: ({ memberId }) => told.push(memberId),
      reset: (id) => told.push(`reset ${id}`),
      stopSending: () => told.push('stop'),
      resumeSending: () => told.push('resume'),
    }
  })
  return { client, told }
}

it('keeps the first fifty events until it knows the choice, and drops them when that is no', async () => {
  const names = Array.from({ length: 51 }, (_, index) => `event ${index}`)
  for (const enabled of [true, false]) {
    consent.enabled = enabled
    const { client, told } = openPage()
    for (const name of names) client.track(name)
    await client.start()
    expect(told).toEqual(enabled ? ['start first', ...names.slice(0, 50)] : [])
  }
})

it('never lets the next person go on under the id of the last, also across a restart', async () => {
  async function toldAfter(act: (client: AnalyticsClient) => void) {
    const { client, told } = openPage()
    act(client)
    await client.start()
    return told
  }
  expect(await toldAfter((client) => client.identify(ANA))).toEqual(['start first', 'ana'])
  expect(await toldAfter((client) => client.identify(ANA))).toEqual(['start as before', 'ana'])
  expect(await toldAfter((client) => client.identify(BEN))).toEqual([`start ${consent.deviceId}`, 'ben'])
  const second = consent.deviceId
  expect(await toldAfter((client) => client.reset())).toEqual([`start ${consent.deviceId}`])
  expect(new Set(['first', second, consent.deviceId]).size).toBe(3)

  const { client, told } = openPage()
  await client.start()
  for (const identity of [ANA, ANA, BEN]) client.identify(identity)
  expect(told).toEqual(['start as before', 'ana', `reset ${consent.deviceId}`, 'ben'])
})

it('follows the switch at once, and its last position when it is moved quickly', async () => {
  consent.enabled = false
  const { client, told } = openPage()
  await client.start()
  client.identify(ANA)
  await Promise.all([client.setEnabled(true), client.setEnabled(false)])
  expect(told).toEqual([])

  await client.setEnabled(true)
  const turning = client.setEnabled(false)
  client.track('too late')
  await turning
  await client.setEnabled(true)
  expect(told).toEqual(['start first', 'ana', 'stop', 'resume', 'ana'])
})
