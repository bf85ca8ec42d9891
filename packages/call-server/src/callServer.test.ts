import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import {
  DisconnectReason,
  JoinRequest,
  LeaveRequest_Action,
  ParticipantInfo_State,
  SignalResponse,
  WrappedJoinRequest,
} from '@livekit/protocol'
import { AccessToken, RoomServiceClient } from 'livekit-server-sdk'
import { expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { CallServer } from './callServer'

const KEYS = { key: 'local', secret: 'the secret of these tests' }

async function openServer() {
  const ended = new Set<string>()
  const server = await CallServer.open({
    keys: KEYS,
    mayHear: async ({ identity }) => !ended.has(identity),
    prove: async () => '',
  })
  const door = createServer((socket) => server.accept(socket))
  await once(door.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.close()
    door.close()
  })
  const address = `127.0.0.1:${(door.address() as AddressInfo).port}`

  async function connect(token: string, request: ConstructorParameters<typeof JoinRequest>[0] = {}) {
    const wrapped = new WrappedJoinRequest({ joinRequest: new JoinRequest(request).toBinary() }).toBinary()
    const line = new WebSocket(
      `ws://${address}/rtc/v1?access_token=${token}&join_request=${Buffer.from(wrapped).toString('base64url')}`,
    )
    const heard: SignalResponse['message'][] = []
    line.on('message', (data: Buffer) => heard.push(SignalResponse.fromBinary(data).message))
    await once(line, 'message')
    const sid = heard[0]?.case === 'join' ? heard[0].value.participant?.sid : undefined
    const hears = (kind: string, value: object) =>
      expect.poll(() => heard.findLast((message) => message.case === kind)?.value).toMatchObject(value)
    return { line, sid, heard, hears }
  }
  return {
    connect,
    endJoin: (identity: string) => ended.add(identity),
    admin: (secret = KEYS.secret) => new RoomServiceClient(`http://${address}`, KEYS.key, secret),
  }
}

function tokenOf(identity: string, { room = 'call', roomJoin = true, secret = KEYS.secret, ttl = 60 } = {}) {
  const token = new AccessToken(KEYS.key, secret, { identity, ttl })
  token.addGrant({ room, roomJoin })
  return token.toJwt()
}

it.each([
  ['signed with another secret', { secret: 'a guess' }],
  ['that has expired', { ttl: -60 }],
  ['that is not for joining', { roomJoin: false }],
])('refuses a token %s', async (_what, flaw) => {
  const { connect } = await openServer()
  await expect(connect(await tokenOf('ana', flaw))).rejects.toThrow('401')
})

it('keeps calls apart, and lets a second client of one identity replace the first', async () => {
  const { connect } = await openServer()
  const first = await connect(await tokenOf('ana'))
  await connect(await tokenOf('cy', { room: 'another' }))
  const second = await connect(await tokenOf('ana'))
  await first.hears('leave', { reason: DisconnectReason.DUPLICATE_IDENTITY })
  await (await connect(await tokenOf('ben'))).hears('join', { otherParticipants: [{ sid: second.sid }] })
})

it('takes out whoever the room has let go, and tells a client that was away meanwhile', async () => {
  const { connect, admin, endJoin } = await openServer()
  const ana = await connect(await tokenOf('ana'))
  const ben = await connect(await tokenOf('ben'))
  ana.line.terminate()
  await expect(admin('a guess').removeParticipant('call', 'ben')).rejects.toMatchObject({ status: 401 })
  endJoin('ben')
  await admin().removeParticipant('call', 'ben')
  await ben.hears('leave', { action: LeaveRequest_Action.DISCONNECT, reason: DisconnectReason.PARTICIPANT_REMOVED })
  await expect(connect(await tokenOf('ben'))).rejects.toThrow('401')

  const resumed = await connect(await tokenOf('ana'), { reconnect: true, participantSid: ana.sid })
  const participants = [{ identity: 'ben', state: ParticipantInfo_State.DISCONNECTED }, { identity: 'ana' }]
  await resumed.hears('update', { participants })
})

it('asks a client that it never knew to start over, and ends only the one that talks nonsense', async () => {
  const { connect } = await openServer()
  const stranger = await connect(await tokenOf('ana'), { reconnect: true, participantSid: 'PA_before' })
  await stranger.hears('leave', { action: LeaveRequest_Action.RECONNECT })
  const ana = await connect(await tokenOf('ana'))
  const ben = await connect(await tokenOf('ben'))
  ben.line.send(Buffer.from([0xff, 0xff, 0xff]))
  await ana.hears('update', { participants: [{ identity: 'ben', state: ParticipantInfo_State.DISCONNECTED }] })
})

it('gives whoever is connected a new token before the last one expires', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { connect } = await openServer()
  const ana = await connect(await tokenOf('ana'))
  vi.advanceTimersByTime(5 * 60_000)
  const renewed = await vi.waitUntil(() => ana.heard.find((message) => message.case === 'refreshToken'))
  const resumed = await connect(String(renewed.value), { reconnect: true, participantSid: ana.sid })
  await resumed.hears('update', { participants: [{ identity: 'ana' }] })
})
