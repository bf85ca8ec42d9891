import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { type Issuer, startIssuer } from '../../../../stand-ins/issuer/testing'
import type { ZozuClient } from '../client/zozuClient'
import { configPath, readSavedConfig, saveConfig } from '../config'
import type { Env } from '../home'
import { newComputer, openTidewater, startVarlo, varlo } from '../testing/commandLine'
import { signInWithCode } from './deviceFlow'

vi.setConfig({ testTimeout: 60_000 })

let issuer: Issuer

beforeAll(async () => {
  issuer = await startIssuer()
})
afterAll(() => issuer.close())
beforeEach(() => {
  const person = { name: 'Cleo', email: 'cleo@example.com' }
  Object.assign(issuer.behaviour, { person, pollErrors: [], claims: {}, metadata: {} })
  issuer.revoked.length = 0
})

async function roomWithIssuer() {
  const { host } = await openTidewater({ env: issuer.roomSettings, processEnv: issuer.trust })
  return { ...newComputer(host.dataFolder), ...issuer.trust }
}

/** Starts a sign-in, and plays the browser up to the address that the issuer sends it back to. */
async function startLogin(env: Env, ...options: string[]) {
  const login = startVarlo(env, ['login', ...options])
  const link = await vi.waitUntil(() => /https:\S+(?=\n)/.exec(login.stderr())?.[0], { timeout: 20_000 })
  return { link, finished: login.finished, callback: await issuer.visit(link) }
}

function changed(callback: URL, field: string, value: string): URL {
  const copy = new URL(callback)
  copy.searchParams.set(field, value)
  return copy
}

describe('through the browser', () => {
  it("signs a person in over a damaged file, ignores others' callbacks, and keeps no token of the issuer", async () => {
    const env = await roomWithIssuer()
    mkdirSync(env.VARLO_HOME)
    writeFileSync(configPath(env), '{"url": "ht')
    const opened = join(env.HOME, 'opened')
    const { link, finished, callback } = await startLogin({ ...env, XDG_OPEN_STAND_IN_LOG: opened }, '--name', ' Desk ')
    await expect.poll(() => readFileSync(opened, 'utf8'), { timeout: 20_000 }).toBe(`${link}\n`)
    expect((await fetch(new URL('/favicon.ico', callback))).status).toBe(404)
    expect((await fetch(changed(callback, 'state', 'guessed'))).status).toBe(400)
    expect(await (await fetch(callback)).text()).toContain('Signed in to Varlo Roda.')

    expect((await finished).stdout).toMatch(/^Signed in as Cleo \(cleo@example\.com\)\. .* until \d{4}-\d\d-\d\d;/)
    expect(issuer.revoked).toEqual(['refresh_token', 'access_token'])
    expect((await varlo(env, 'whoami')).stdout).toMatch(/signed in on this computer as "Desk" until .*\nNo team yet\./)
  })

  it('saves nothing when the sign-in is canceled, comes from another issuer or is refused by the room', async () => {
    const env = await roomWithIssuer()
    const failure = async (alter = (callback: URL) => callback) => {
      const { finished, callback } = await startLogin(env, '--no-browser')
      await fetch(alter(callback))
      return (await finished).stderr.split('\n').at(-2)
    }
    expect(await failure((callback) => changed(callback, 'iss', 'https://other'))).toMatch(
      /^invalid: The sign-in came from/,
    )
    expect(await failure((callback) => changed(callback, 'code', 'stolen'))).toBe(
      'invalid_grant: Getting the sign-in from Clerk failed (invalid_grant).',
    )
    issuer.behaviour.claims = { nonce: 'replayed' }
    expect(await failure()).toMatch(/^unauthenticated: /)
    expect(issuer.revoked).toHaveLength(2)
    issuer.behaviour.person = undefined
    expect(await failure()).toBe('access_denied: Sign-in canceled.')
    expect(existsSync(configPath(env))).toBe(false)
  })
})

describe('with a code', () => {
  it('signs in only at an issuer that is trusted, is who it says, and speaks https', async () => {
    const env = await roomWithIssuer()
    const login = (variables = {}) => varlo({ ...env, ...variables }, 'login', '--device', '--json')
    expect((await login({ NODE_EXTRA_CA_CERTS: undefined })).stderr).toContain('network_error')
    issuer.behaviour.metadata = { issuer: `${issuer.url}/` }
    expect((await login()).stderr).toContain("didn't describe its sign-in endpoints.")
    issuer.behaviour.metadata = { token_endpoint: 'http://127.0.0.1/token' }
    expect((await login()).stderr).toContain("named an endpoint that isn't HTTPS")

    Object.assign(issuer.behaviour, { metadata: {}, pollErrors: ['authorization_pending'] })
    const { stdout, stderr } = await login()
    expect(stderr).toContain('enter the code WDJB-MJHT.')
    expect(JSON.parse(stdout)).toEqual({
      signInId: expect.any(String),
      expiresAt: expect.any(Number),
      person: issuer.behaviour.person,
    })
  })

  it('polls more slowly when told to, or when a poll gets no answer', async () => {
    const answers = [
      { status: 200, body: { device_code: 'd', user_code: 'U', verification_uri: 'https://issuer/activate' } },
      { status: 400, body: { error: 'slow_down' } },
      undefined,
      { status: 400, body: { error: 'expired_token' } },
    ]
    const post = async () => answers.shift() ?? Promise.reject(new Error('no answer'))
    const names = { issuer: '', clientId: '', scopes: '', nonce: '', authorizationEndpoint: '', tokenEndpoint: '' }
    const pauses: number[] = []
    const signIn = signInWithCode(
      { ...names, deviceEndpoint: 'd', post },
      { say() {}, sleep: async (ms) => pauses.push(ms) },
    )
    await expect(signIn).rejects.toMatchObject({ code: 'expired_token' })
    expect(pauses).toEqual([5000, 10_000, 20_000])
  })
})

it("on this computer's own room takes a person's address, also in place of another room's sign-in", async () => {
  const { host, ana } = await openTidewater()
  const env = newComputer(host.dataFolder)
  await saveConfig(env, { url: 'https://room.example.com', signIn: 'vrs_elsewhere' })
  const { code, stdout } = await varlo(env, 'login', '--email', ana.email, '--name', 'Boat')
  expect([code, stdout]).toEqual([0, expect.stringContaining('Tidewater (admin)')])
  expect((await varlo(env, 'whoami')).stdout).toContain(`Ana (${ana.email}), signed in on this computer as "Boat"`)
  expect((await varlo(env, 'login', '--email', ana.email)).stdout).toMatch(/\nSaved to .*\n$/)
  expect((await varlo(env, 'login', '--email', 'nobody')).stderr).toContain('Give a name and an e-mail address.')
  const elsewhere = await varlo(env, 'login', '--email', ana.email, '--url', 'https://room.example.com')
  expect(elsewhere.stderr).toContain('Sign in to https://room.example.com without it.')
})

it.each([
  ['a person', 'an agent', 'Scout, an agent in Tidewater, added by Ana'],
  ['an agent', 'a person', 'Ana (ana@'],
] as const)('gives %s no place that %s has, whatever the option', async (newcomer, holder, named) => {
  const { host, ana } = await openTidewater()
  const agentId = await ana.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const { secret } = await ana.mutation(api.agents.createKey, { agentId, name: 'Laptop', scopes: ['zozu.read'] })
  const keys = { 'an agent': secret, 'a person': await host.commandLineToken(ana.name, ana.email) }
  const env = newComputer(host.dataFolder)
  expect((await varlo(env, 'login', '--key', keys[holder])).code).toBe(0)
  const others = [['--key', keys[newcomer]], ...(newcomer === 'a person' ? [['--email', ana.email], []] : [])]
  for (const options of others) {
    const { code, stderr } = await varlo(env, 'login', ...options)
    expect([code, stderr]).toEqual([1, expect.stringContaining(`This computer is signed in as ${named}`)])
  }
  expect(await readSavedConfig(env)).toMatchObject({ key: keys[holder] })

  const own = await varlo({ ...env, VARLO_AGENT_KEY: secret }, 'login', '--email', ana.email)
  expect(own.stderr).toMatch(/^signed_in: VARLO_AGENT_KEY is set here/)
  await varlo(env, 'logout')
  expect((await varlo(env, 'login', '--key', keys[newcomer])).code).toBe(0)
})

it('never forgets a sign-in that still works', async () => {
  const { host, ana, signIn } = await openTidewater()
  const [first, second, third, last] = await Promise.all([signIn(ana), signIn(ana), signIn(ana), signIn(ana)])
  const works = ({ client }: { client: ZozuClient }) => client.call('people.me').then(Boolean, () => false)
  // To this computer the room is somewhere else, so that it can't start it.
  const env = { ...first.env, VARLO_ROOM_DATA: newComputer().VARLO_ROOM_DATA }
  await first.client.call('joined.start', { harness: 'codex', sessionRef: 's', hearing: 'none' })
  expect((await varlo(env, 'login', '--key', second.client.key)).stdout).toMatch(
    /^Saved to .*\nAgent sessions that joined with the earlier one have ended\. Run `varlo join` in them again\.\n$/,
  )
  expect(await works(first)).toBe(false)

  await host.kill()
  expect(await varlo(env, 'login', '--key', last.client.key)).toMatchObject({
    code: 0,
    stderr: expect.stringMatching(/^Warning: /),
  })
  await saveConfig(env, { ...(await readSavedConfig(env)), key: undefined, signIn: third.client.key })
  expect((await varlo(env, 'logout')).stderr).toMatch(
    /^revoke_failed: Forgot this computer's sign-in\. But 2 sign-ins /,
  )

  await host.restart()
  expect((await varlo(env, 'logout', '--pending')).stdout).toBe('Revoked 2 replaced sign-ins.\n')
  expect([await works(second), await works(third), await readSavedConfig(env)]).toEqual([
    false,
    false,
    { url: host.siteUrl },
  ])
})
