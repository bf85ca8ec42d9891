import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { appCsp, clerkHost } from './appCsp'
import { appResponse, frameOriginResponse } from './origins'

function respond(text: string): Promise<Response> {
  const folder = temporaryFolder()
  const source = { rendererDir: join(folder, 'renderer'), devServer: undefined }
  mkdirSync(join(source.rendererDir, 'assets'), { recursive: true })
  for (const name of ['index.html', 'assets/a b.js', '../renderer-secret'])
    writeFileSync(join(source.rendererDir, name), name)
  const address = new URL(text)
  return address.protocol === 'varlo-room:' ? appResponse(source, 'app', address) : frameOriginResponse(source, address)
}

it.each([
  ['varlo-room://app/', 'index.html', 'text/html; charset=utf-8', /^app$/],
  ['varlo-room://app/assets/a%20b.js', 'assets/a b.js', 'text/javascript; charset=utf-8', /^app$/],
  ['varlo-frame://sandbox/assets/a%20b.js', 'assets/a b.js', 'text/javascript; charset=utf-8', /connect-src 'none'/],
  [
    'varlo-frame://browser/assets/a%20b.js',
    'assets/a b.js',
    'text/javascript; charset=utf-8',
    /script-src 'self' blob:;/,
  ],
])('serves %s', async (address, body, type, policy) => {
  const response = await respond(address)
  expect([await response.text(), response.headers.get('content-type')]).toEqual([body, type])
  expect(response.headers.get('content-security-policy')).toMatch(policy)
})

it.each([
  ['varlo-room://other/index.html', 404],
  ['varlo-room://app/..%2Frenderer-secret', 404],
  ['varlo-room://app/assets', 404],
  ['varlo-room://app/%00', 404],
  ['varlo-room://app/%E0%A4%A', 400],
  ['varlo-frame://sandbox/index.html', 404],
  ['varlo-frame://sandbox/assets/..%2Findex.html', 404],
  ['varlo-frame://browser/', 404],
  ['varlo-frame://browser/assets/..%2findex.html', 404],
  ['varlo-frame://browser/assets/%E0%A4%A', 404],
  ['varlo-frame://other/assets/a%20b.js', 404],
])('refuses %s', async (address, status) => {
  expect((await respond(address)).status).toBe(status)
})

it("admits the build's own servers and a room on this computer, and nothing that a key smuggles in", () => {
  const key = (host: string) => `pk_test_${btoa(`${host}$`)}`
  const policy = appCsp(clerkHost(key('sign.example.com')), {
    url: 'http://127.0.0.1:1',
    siteUrl: 'http://127.0.0.1:2',
  })
  expect(policy).toMatch(/script-src [^;]* https:\/\/sign\.example\.com /)
  expect(policy).toMatch(/img-src [^;]* http:\/\/127\.0\.0\.1:1 http:\/\/127\.0\.0\.1:2;/)
  const own = { url: 'https://room.example.com/', siteUrl: 'https://site.example.com' }
  const sources = (appCsp(undefined, own, 'wss://calls.example.com:7880/').match(/connect-src [^;]*/)?.[0] ?? '').split(
    ' ',
  )
  expect(sources).toEqual(
    expect.arrayContaining([
      ...['https://site.example.com', 'https://room.example.com', 'wss://room.example.com'],
      ...['https://calls.example.com:7880', 'wss://calls.example.com:7880'],
    ]),
  )
  expect([clerkHost(key('a.com; script-src *')), clerkHost('')]).toEqual([undefined, undefined])
})
