import { api } from '@varlo/backend/api'
import { addAgentWithKey, makeTeam, openRoom } from '@varlo/backend/testing'
import { expect, it } from 'vitest'
import { ZozuClient } from './zozuClient'

const SITE = 'https://room.example.com'

it.each([0, 5, 16_000_000, 33_000_001])('%i bytes come whole from a hosted room', async (size) => {
  const room = await openRoom({ env: { ROOM_IS_LOCAL: null, CONVEX_SITE_URL: SITE } })
  const { ana } = await makeTeam(room, ['Ana'])
  const { secret } = await addAgentWithKey(room, ana, 'Juno', ['zozu.read', 'messages.post'])
  const fetch = (address: string | URL, request?: RequestInit) => room.fetch(String(address).replace(SITE, ''), request)
  const client = new ZozuClient({ url: SITE, key: secret, fetch })
  const bytes = new Uint8Array(size).map((_, place) => place % 251)
  const [channel] = await ana.query(api.channels.list, {})
  const message = { channelId: channel?.channelId, body: 'Log', attachments: [await client.upload(bytes, 'a.log')] }
  const messageId = String(await client.call('messages.post', message))
  const download = await client.downloadAttachment(messageId, 0)
  expect(Buffer.compare(download.bytes, bytes)).toBe(0)
})
