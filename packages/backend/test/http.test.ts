import { diskFull } from '@varlo/room-host/RoomError'
import { Sqlite } from '@varlo/room-host/store/sqlite'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { api, internal } from '../convex/_generated/api'
import { DAY_MS } from '../convex/lib/durations'
import { addAgentWithKey, callOverHttp, joinSession, makeTeam, openRoom, type Room, refusalOf } from '.'

async function signedIn() {
  const room = await openRoom()
  const { teamId, ana } = await makeTeam(room, ['Ana'])
  const authId = await room.run(async (ctx) => (await ctx.db.query('people').first())?.authId ?? '')
  const account = { authId, name: ana.name, email: ana.email, signInName: 'laptop' }
  const { token, signInId } = await room.internal.mutation(internal.people.issueSignIn, account)
  return { room, teamId, ana, token, signInId }
}

async function catalogueOf(room: Room, token: string) {
  const response = await room.fetch('/api/v1/functions', { headers: { authorization: `Bearer ${token}` } })
  const { functions } = await response.json()
  return functions as { name: string; description: string; inputSchema: { properties: object } }[]
}

describe('a call over HTTP', () => {
  it('runs as the person of the sign-in, in their only team', async () => {
    const { room, ana, token } = await signedIn()
    const answer = await callOverHttp(room, token, 'members.setStatus', { text: 'At\nsea\u202E' })
    expect(answer).toEqual({ status: 200, ok: true, result: null })
    expect(await ana.query(api.teams.members, {})).toMatchObject([{ status: 'At sea' }])
    expect(await ana.query(api.people.signIns, {})).toMatchObject([{ name: 'laptop', lastUsedAt: room.now() }])
  })

  it('runs under the name that the room knows, whatever name its sign-in was asked for with', async () => {
    const { room, ana } = await signedIn()
    const { signInToken } = await joinSession(room, { email: ana.email, name: 'Mallory' })
    expect(await callOverHttp(room, signInToken, 'people.me')).toMatchObject({ result: { name: 'Ana' } })
  })

  it('reads on a full disk, which takes no note of who did', async () => {
    const { room, ana, token } = await signedIn()
    const { secret } = await addAgentWithKey(room, ana, 'Juno', ['zozu.read'])
    const [channel] = await ana.query(api.channels.list, {})
    if (!channel) throw new Error('The team has no channel.')
    const { channelId } = channel
    await ana.mutation(api.messages.post, { channelId, body: 'Ahoy' })
    const disk = vi.spyOn(Sqlite.prototype, 'run').mockImplementation(() => {
      throw diskFull('/room', undefined)
    })
    onTestFinished(() => disk.mockRestore())
    for (const key of [token, secret]) {
      const answer = await callOverHttp(room, key, 'messages.list', { channelId })
      expect(JSON.stringify(answer)).toContain('Ahoy')
    }
    expect(disk).toHaveBeenCalled()
  })

  it('must name the team once there are two', async () => {
    const { room, teamId, ana, token } = await signedIn()
    await ana.mutation(api.teams.create, { name: 'Second' })
    const { error } = await callOverHttp(room, token, 'members.me')
    expect(error.message).toContain(
      `You're in several teams. Pass teamId, or --team-id on a command line: Tidewater (${teamId}), Second (`,
    )
    expect(await callOverHttp(room, token, 'members.me', { teamId })).toMatchObject({ result: { team: { teamId } } })
  })

  it.each([
    ['members.nothing', {}, 404, "There's no function members.nothing."],
    ['people.ensure', {}, 404, "There's no function people.ensure."],
    ['people.issueSignIn', {}, 404, "There's no function people.issueSignIn."],
    ['teams.create', {}, 400, 'Pass name: a text.'],
    ['teams.create', { name: 'x', $other: 1 }, 400, "There's no argument $other. Pass: name."],
    ['teams.setLinkPreviews', { linkPreviews: true }, 400, 'Pass linkPreviews as "on" or "off".'],
    ['members.remove', { memberId: 'ben' }, 404, "There's no member with that memberId. Get ids from teams.members."],
    [
      'channels.createPrivate',
      { name: 'x', memberIds: ['ben'] },
      404,
      "There's no member with that id. Get ids from teams.members.",
    ],
    [
      'pairs.listPage',
      { paginationOpts: { numItems: 1.5, cursor: null } },
      400,
      'Pass paginationOpts.numItems as a whole number from 1 to 1000.',
    ],
    ['members.me', { teamId: 'other' }, 403, "You're not a member of that team."],
  ])('to %s with %j is refused with %i', async (fn, args, status, message) => {
    const { room, token } = await signedIn()
    expect(await callOverHttp(room, token, fn, args)).toMatchObject({ status, error: { message } })
  })

  it.each(['', 'vrs_unknown', 'vra_unknown', 'vrj_unknown'])('with the key "%s" is unauthenticated', async (key) => {
    const room = await openRoom()
    expect(await callOverHttp(room, key, 'teams.mine')).toMatchObject({
      status: 401,
      error: { code: 'unauthenticated' },
    })
    const listing = await room.fetch('/api/v1/functions', { headers: { authorization: `Bearer ${key}` } })
    expect(listing.status).toBe(401)
  })
})

describe('a watch by name', () => {
  it.each(['revoked', 'expired'])('follows the data and ends when its sign-in is %s', async (how) => {
    const { room, ana, token, signInId } = await signedIn()
    const watch = await room.anonymous.watch(api.live.query, { key: token, fn: 'teams.settings', args: {} })
    await ana.mutation(api.teams.setLinkPreviews, { linkPreviews: 'off' })
    await (how === 'revoked' ? ana.mutation(api.people.revokeSignIn, { signInId }) : room.advance(30 * DAY_MS))
    expect(watch.values).toEqual([{ canSendMail: false }, { canSendMail: false, linkPreviews: 'off' }])
    expect(() => watch.value).toThrow('This sign-in no longer works.')
    expect((await callOverHttp(room, token, 'teams.mine')).status).toBe(401)
  })

  it('never runs a mutation', async () => {
    const { room, token } = await signedIn()
    const args = { key: token, fn: 'teams.create', args: { name: 'x' } }
    expect(await refusalOf(room.anonymous.query(api.live.query, args))).toBe('invalid')
  })
})

it("nobody ends another person's sign-in", async () => {
  const { room, signInId } = await signedIn()
  const { eve } = await makeTeam(room, ['Eve'])
  expect(await refusalOf(eve.mutation(api.people.revokeSignIn, { signInId }))).toBe('not_found')
})

it('every function of the catalogue can become a command', async () => {
  const { room, token } = await signedIn()
  const functions = await catalogueOf(room, token)
  expect(functions.find(({ name }) => name === 'members.setRole')).toMatchObject({
    kind: 'mutation',
    scope: 'team.admin',
    inputSchema: {
      properties: { memberId: { description: 'A member id.' }, role: { enum: ['admin', 'member'] }, teamId: {} },
      required: ['memberId', 'role'],
    },
  })
  const unfit = functions.filter(
    ({ description, inputSchema }) =>
      !/^.{2,139}?[.!?](\s|$)/.test(description) ||
      ['json', 'help', 'args', 'stdin'].some((flag) => flag in inputSchema.properties),
  )
  expect(unfit.map(({ name }) => name)).toEqual([])
})
