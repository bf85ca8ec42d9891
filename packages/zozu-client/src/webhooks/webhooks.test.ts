import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { generateWhsecSecret, signedHeaders, verifyStandardWebhook } from '@varlo/protocol/node/webhookSignatures'
import { Webhook } from 'standardwebhooks'
import { expect, it, vi } from 'vitest'
import { newComputer, startVarlo } from '../testing/commandLine'
import { McpWebhookReplayGuard } from './replayGuard'

vi.setConfig({ testTimeout: 60_000 })

const SECRET = generateWhsecSecret()

/** As the package `standardwebhooks` signs. */
function signed(id: string, body: string, { secret = SECRET, ageSec = 0 } = {}) {
  const at = new Date(Date.now() - ageSec * 1000)
  const timestamp = String(Math.floor(at.getTime() / 1000))
  return {
    'webhook-id': id,
    'webhook-timestamp': timestamp,
    'webhook-signature': new Webhook(secret).sign(id, at, body),
  }
}

async function startReceiver(env = newComputer(), ...args: string[]) {
  const receiver = startVarlo(env, ['--json', 'webhook-receiver', '--secret', SECRET, ...args])
  const { url } = await receiver.line('ready')
  async function send(id: string, content: object = {}, signing?: Parameters<typeof signed>[2]) {
    const body = JSON.stringify({ eventId: id, name: 'test', ...content })
    return (await fetch(url, { method: 'POST', headers: signed(id, body, signing), body })).status
  }
  return { ...receiver, url, send }
}

it("the package takes our signatures, and we take the package's among others", () => {
  const body = '{"tide":"höchst"}'
  expect(new Webhook(SECRET).verify(body, signedHeaders(SECRET, 'id', body))).toEqual({ tide: 'höchst' })
  const headers = signed('id', body)
  headers['webhook-signature'] = `v2,abc v1,AAAA ${headers['webhook-signature']}`
  expect(verifyStandardWebhook(['no secret', SECRET], headers, body)).toMatchObject({ ok: true, secretIndex: 1 })
  expect(verifyStandardWebhook(SECRET, headers, `${body} `)).toEqual({ ok: false, reason: 'No matching v1 signature.' })
})

it('the guard still refuses what it had to forget, and forgets what could not be saved', async () => {
  const guard = new McpWebhookReplayGuard(undefined, 2)
  for (const [id, at] of [
    ['a', 100],
    ['b', 101],
    ['c', 102],
  ] as const)
    await guard.commitWith(id, at, undefined, 102)
  const answers = (
    [
      ['a', 100],
      ['c', 102],
      ['d', 102],
      ['d', 102],
    ] as const
  ).map(([id, at]) => guard.begin(id, at, 102))
  expect(answers).toEqual(['replayed_before_floor', 'duplicate', undefined, 'busy'])
  await expect(guard.commitWith('d', 102, () => Promise.reject(new Error('Full')), 102)).rejects.toThrow('Full')
  expect(guard.begin('d', 102, 102)).toBeUndefined()
})

it('the receiver refuses what is forged, old, too large or malformed, and handles a replay only once, also after a restart', async () => {
  const env = newComputer()
  const old = generateWhsecSecret()
  const args = ['--state-file', join(env.HOME, 'replay.json'), '--old-secret', old]
  const first = await startReceiver(env, ...args)
  expect([
    await first.send('forged', {}, { secret: generateWhsecSecret() }),
    await first.send('old', {}, { ageSec: 310 }),
    await first.send('early', {}, { ageSec: -400 }),
    await first.send('large', { data: { text: 'x'.repeat(262_144) } }),
    await first.send('odd', { type: 'event' }),
    await first.send('one', {}, { secret: old }),
    await first.send('one'),
  ]).toEqual([401, 410, 401, 413, 400, 200, 200])
  const endless = { method: 'POST', body: new Blob(['x'.repeat(262_145)]).stream(), duplex: 'half' }
  expect((await fetch(first.url, endless)).status).toBe(413)
  first.child.kill('SIGINT')
  expect((await first.finished).code).toBeNull()

  const second = await startReceiver(env, ...args, '--once')
  expect([await second.send('one'), await second.send('two'), (await second.finished).code]).toEqual([200, 200, 0])
  const handled = [first, second].flatMap(({ jsonLines }) => jsonLines().flatMap(({ event }) => event?.eventId ?? []))
  expect(handled).toEqual(['one', 'two'])
})

it('a wake command that fails asks for a retry, and one that ignores the stop is killed with all it started', async () => {
  const env = newComputer()
  const pidFile = join(env.HOME, 'pid')
  const exec = `[ -e ~/tried ] || { touch ~/tried; exit 3; }; trap '' TERM; sleep 60 & echo $! > ${pidFile}; wait`
  const receiver = await startReceiver(env, '--once', '--exec', exec)
  expect(await receiver.send('one')).toBe(503)
  const retry = receiver.send('one')
  const pid = await vi.waitFor(() => Number(readFileSync(pidFile, 'utf8')) || expect.fail(), 20_000)
  receiver.child.kill('SIGINT')
  expect([await retry, (await receiver.finished).code]).toEqual([503, null])
  await expect.poll(() => isRunning(pid), { timeout: 10_000 }).toBe(false)
})
