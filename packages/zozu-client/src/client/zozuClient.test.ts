import { describe, expect, it } from 'vitest'
import { clientUrlFor, siteUrlFor } from './addresses'
import { ZozuClient } from './zozuClient'

const SITE = 'http://127.0.0.1:3211'
const result = (value: unknown) => Response.json({ ok: true, result: value })

/** A room that answers as no sound one would. */
function clientAnswered(...answers: Response[]) {
  const requests: Request[] = []
  const fetch: typeof globalThis.fetch = async (address, request) => {
    requests.push(new Request(address, request))
    return answers.shift() ?? Promise.reject(new Error('no answer'))
  }
  return { client: new ZozuClient({ url: `${SITE}//`, key: 'secret', fetch }), requests }
}

describe('addresses', () => {
  it.each([
    ['http://192.168.1.5:3211', 'insecure_url'],
    ['http://127.0.0.1.example.com', 'insecure_url'],
    ['nonsense', 'invalid'],
  ])('no credential goes to %s', (url, code) => {
    expect(() => new ZozuClient({ url, key: 'secret' })).toThrow(expect.objectContaining({ code }))
  })

  it.each([
    ['http://[::1]:3211', 'http://[::1]:3210'],
    ['https://calm-heron-1.convex.site', 'https://calm-heron-1.convex.cloud'],
    ['https://room.example.com', 'https://room.example.com'],
  ])('the site %s is watched through %s', (site, client) => {
    expect([clientUrlFor(`${site}/`), siteUrlFor(client)]).toEqual([client, site])
  })
})

it.each([
  [Response.json({ error: { code: 'conflict' } }, { status: 409 }), 'conflict', 409, 'conflict'],
  [
    new Response('x'.repeat(300), { status: 502 }),
    'bad_response',
    502,
    `HTTP 502 from ${SITE}/api/v1/call: ${'x'.repeat(200)}`,
  ],
  [new Response('<html>'), 'bad_response', 200, `${SITE}/api/v1/call did not return JSON.`],
  [Response.json({ ok: false }), 'bad_response', 200, 'The response was not a Roda API result.'],
  [undefined, 'network_error', 0, `Could not reach ${SITE}: no answer`],
])('an unusable answer to a call fails with a code (%#)', async (answer, code, status, message) => {
  const { client } = clientAnswered(...(answer ? [answer] : []))
  await expect(client.call('tasks.board')).rejects.toMatchObject({ code, status, message })
})

it('sends its credential to neither an upload address nor a download link', async () => {
  const { client, requests } = clientAnswered(
    result({ uploadUrl: 'https://storage.example.com/1', uploadId: 'u' }),
    Response.json({ storageId: 's' }),
    result({ url: 'http://localhost:3211/files/1' }),
    new Response('', { headers: { 'content-type': 'Text/Plain; charset=utf-8' } }),
  )
  await client.upload(new Uint8Array(1), 'photo.JPG')
  expect((await client.downloadAttachment('m', 0)).contentType).toBe('text/plain')
  expect(requests.map(({ headers }) => headers.get('authorization'))).toEqual([
    'Bearer secret',
    null,
    'Bearer secret',
    null,
  ])
  expect(requests[1]?.headers.get('content-type')).toBe('image/jpeg')
  expect(requests[3]?.redirect).toBe('error')
})

describe('a download', () => {
  it('is not fetched from another origin', async () => {
    const { client, requests } = clientAnswered(result({ url: 'http://localhost:3210/files/1' }))
    await expect(client.downloadAttachment('m', 0)).rejects.toThrow('unexpected origin http://localhost:3210.')
    expect(requests).toHaveLength(1)
  })

  it.each(['1001', 'unknown'])('stops at its cap when the announced length is %s', async (length) => {
    let isCancelled = false
    const endless = new ReadableStream({
      pull: (stream) => stream.enqueue(new Uint8Array(100)),
      cancel: () => {
        isCancelled = true
      },
    })
    const { client } = clientAnswered(
      result({ url: '/files/1' }),
      new Response(endless, { headers: { 'content-length': length } }),
    )
    await expect(client.downloadAttachment('m', 0, { maxBytes: 1000 })).rejects.toMatchObject({ code: 'too_large' })
    expect(isCancelled).toBe(true)
  })
})
