import { expect, it } from 'vitest'
import { DAY } from '../../../../lib/words/format'
import { connectorAddress, sourceOf, subscriptionStatusChip } from './connectorWords'

it.each([
  ['https://calm-otter-1.convex.cloud/path?x=1', 'https://calm-otter-1.convex.site/mcp'],
  ['http://127.0.0.1:3210', undefined],
  ['https://convex.cloud.example.com', undefined],
  [undefined, undefined],
])('the MCP address of the room at %s is %s', (roomUrl, address) => {
  expect(connectorAddress(roomUrl)).toBe(address)
})

it('names the host that a connector came from, when its id is an address', () => {
  const sources = ['https://assistant.example:8443/client.json', 'assistant', 'urn:assistant'].map((clientId) =>
    sourceOf({ clientId }),
  )
  expect(sources).toEqual(['assistant.example:8443', undefined, undefined])
})

it.each([
  [{}, 'Active · 2 days left', false],
  [{ consecutiveFailures: 2 }, '2 failed', true],
  [{ status: 'suspended', consecutiveFailures: 9, lastError: 'HTTP 404' }, 'Suspended · HTTP 404', true],
  [{ status: 'suspended', expiresAt: 0 }, 'Expired', false],
] as const)('a subscription with %j reads %s', (fields, text, amber) => {
  const health = { status: 'active', expiresAt: 2 * DAY, consecutiveFailures: 0, ...fields } as const
  expect(subscriptionStatusChip(health, 0)).toEqual({ text, amber })
})
