import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { expect, it, onTestFinished } from 'vitest'
import { startIssuer } from '../../../stand-ins/issuer/testing'
import { api } from '../convex/_generated/api'
import { addAgentWithKey, askMcp, joinSession, makeTeam, openRoom, refusalOf, talkingTeam } from '.'

it('an MCP client with an agent key sees only the tools that its scopes allow, and posts', async () => {
  const { room, ana, general: channelId } = await talkingTeam()
  const { secret } = await addAgentWithKey(room, ana, 'Scout', ['messages.post'])
  const client = new Client({ name: 'test', version: '1' })
  const transport = new StreamableHTTPClientTransport(new URL(`${room.siteUrl}/mcp`), {
    requestInit: { headers: { authorization: `Bearer ${secret}` } },
    fetch: (address, init) => room.fetch(String(address), init),
  })
  await client.connect(transport)
  onTestFinished(() => client.close())
  const { tools } = await client.listTools()
  expect(tools.map(({ name }) => name)).toEqual(expect.arrayContaining(['messages_post', 'members_me']))
  expect(tools.filter(({ description }) => !/\(scope: (messages\.post|none)\)$/.test(description ?? ''))).toEqual([])

  await client.callTool({ name: 'messages_post', arguments: { channelId, body: 'Hello' } })
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([
    { body: 'Hello', author: { name: 'Scout' } },
  ])
  for (const [name, text] of [
    ['tasks_board', 'forbidden: This key lacks zozu.read. Ana, who added you, can add it.'],
    ['joined_take', 'not_found: No Roda API function is exposed as the tool joined_take.'],
  ] as const) {
    expect(await client.callTool({ name })).toMatchObject({ isError: true, content: [{ text }] })
  }
})

it('whoever has no working agent key is told where to sign in', async () => {
  const { room, ana } = await talkingTeam()
  const { secret, keyId } = await addAgentWithKey(room, ana, 'Scout', ['zozu.read'])
  expect(await askMcp(room, secret, 'resources/list')).toMatchObject({ error: { code: -32601 } })
  await ana.mutation(api.agents.revokeKey, { keyId })
  for (const token of [secret, (await joinSession(room, ana)).token, 'anything']) {
    expect(await askMcp(room, token, 'ping')).toMatchObject({ status: 401, error: { code: -32024 } })
  }
  const challenge = (await room.fetch('/mcp', { method: 'POST' })).headers.get('www-authenticate') ?? ''
  const metadata = await room.fetch(/"(.*)"/.exec(challenge)?.[1] ?? '')
  expect(await metadata.json()).toEqual({ resource: `${room.siteUrl}/mcp`, authorization_servers: [] })
})

async function roomWithIssuer() {
  const issuer = await startIssuer({ https: false })
  onTestFinished(() => issuer.close())
  const room = await openRoom({ env: issuer.roomSettings })
  const as = (person: { name: string; email: string }) =>
    room.as({ ...person, tokenIdentifier: `${issuer.url}|${person.email}` })
  const team = await makeTeam({ as }, ['Ana', 'Ben'])
  const assistant = { id: 'https://assistant.example/client.json', name: 'Assistant' }
  const signIn = (claims?: object) => issuer.connectorToken(team.ben, `${room.siteUrl}/mcp`, assistant, claims)
  async function connect() {
    const token = await signIn()
    await askMcp(room, token, 'initialize', {})
    const [waiting] = await team.ben.query(api.connectors.list, {})
    if (!waiting) throw new Error('No connector was recorded.')
    const me = async () => (await askMcp(room, token, 'tools/call', { name: 'members_me' })).result?.content[0].text
    const approval = { connectorId: waiting.connectorId, name: 'Helper', scopes: ['zozu.read' as const] }
    return { token, waiting, approval, me }
  }
  return { room, ...team, signIn, connect }
}

it('a connector may do nothing until its own person approves it, and nothing with old tokens once removed', async () => {
  const { room, ana, ben, signIn, connect } = await roomWithIssuer()
  const { token, waiting, approval, me } = await connect()
  const { connectorId } = waiting
  expect(waiting).toMatchObject({ label: 'Assistant', status: 'pending' })
  expect((await askMcp(room, token, 'tools/list')).result.tools).toEqual([])
  expect(await me()).toMatch(/^forbidden: This connection waits for approval/)
  expect(await refusalOf(ana.mutation(api.connectors.approve, approval))).toBe('not_found')
  expect(await refusalOf(ana.mutation(api.connectors.remove, { connectorId }))).toBe('not_found')

  await ben.mutation(api.connectors.approve, approval)
  expect(await refusalOf(ben.mutation(api.connectors.approve, approval))).toBe('conflict')
  expect(JSON.parse(await me())).toMatchObject({
    name: 'Helper',
    addedBy: { name: 'Ben' },
    scopes: [{ scope: 'zozu.read' }],
  })
  expect((await ana.query(api.teams.members, {})).at(-1)).toMatchObject({ name: 'Helper', reach: 'checks_in' })
  const overHttp = { method: 'POST', headers: { authorization: `Bearer ${token}` }, body: '{"fn":"members.me"}' }
  expect((await room.fetch('/api/v1/call', overHttp)).status).toBe(401)

  await room.advance(10_000)
  await ben.mutation(api.connectors.remove, { connectorId })
  await askMcp(room, await signIn({ iat: Math.floor(room.now() / 1000) + 1 }), 'ping')
  expect(await ben.query(api.connectors.list, {})).toMatchObject([{ status: 'pending' }])
  expect((await askMcp(room, token, 'ping')).status).toBe(401)
  expect((await ana.query(api.teams.members, {})).at(-1)).toMatchObject({ name: 'Helper', reach: null })
})

it('a connector ends when its person leaves the team', async () => {
  const { room, ana, ben, connect } = await roomWithIssuer()
  const { approval, me } = await connect()
  await ben.mutation(api.connectors.approve, approval)
  await ana.mutation(api.members.remove, { memberId: ben.memberId })
  expect(await me()).toMatch(/^forbidden: This connection has ended/)
  await room.advance(0)
  expect(await ben.query(api.connectors.list, {})).toMatchObject([{ status: 'ended', why: 'Ben left Tidewater' }])
})

it('a token that is for another service, of another issuer, expired or changed records nothing', async () => {
  const { room, ben, signIn } = await roomWithIssuer()
  const wrong = await Promise.all(
    [{ aud: 'https://other.example' }, { iss: 'https://other.example' }, { exp: 1 }].map(signIn),
  )
  const [header, , signature] = (await signIn()).split('.')
  const changed = [header, (await signIn({ sub: 'ana@example.com' })).split('.')[1], signature].join('.')
  for (const token of [...wrong, changed]) expect((await askMcp(room, token, 'ping')).status).toBe(401)
  expect(await ben.query(api.connectors.list, {})).toEqual([])
})
