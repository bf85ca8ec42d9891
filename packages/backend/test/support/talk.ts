import type { FunctionArgs } from 'convex/server'
import { api, internal } from '../../convex/_generated/api'
import type { Id } from '../../convex/_generated/dataModel'
import type { Scope } from '../../convex/lib/scopes'
import { callOverHttp, openRoom, type Room } from './rooms'
import { makeTeam, type TestMember } from './teams'

type PostChoices = Partial<FunctionArgs<typeof api.messages.post>>

/** Ana, who is the admin, Ben and Cy, with their team's first channel. */
export async function talkingTeam() {
  const room = await openRoom()
  const team = await makeTeam(room, ['Ana', 'Ben', 'Cy'])
  const [first] = await team.ana.query(api.channels.list, {})
  if (!first) throw new Error('The team has no channel.')
  const general = first.channelId
  const post = (member: TestMember, body: string, choices?: PostChoices) =>
    member.mutation(api.messages.post, { channelId: general, body, ...choices })
  return { room, ...team, general, post }
}

export async function channelOf(member: TestMember, channelId: Id<'channels'>) {
  return (await member.query(api.channels.list, {})).find((channel) => channel.channelId === channelId)
}

export async function uploadTo(
  room: Room,
  { uploadUrl, uploadId }: { uploadUrl: string; uploadId: Id<'uploads'> },
  name: string,
  type = 'text/plain',
) {
  const response = await room.fetch(uploadUrl, {
    method: 'POST',
    headers: { 'content-type': type },
    body: `in ${name}`,
  })
  const { storageId }: { storageId: Id<'_storage'> } = await response.json()
  return { uploadId, storageId, name }
}

/** Calls over HTTP with one key, and gives the result or else the refusal's `code` and `message`. */
export function callerWith(room: Pick<Room, 'fetch'>, key: string) {
  return async (fn: string, args?: object) => {
    const { result, error } = await callOverHttp(room, key, fn, args)
    return error ?? result
  }
}

export async function addAgentWithKey(
  room: Pick<Room, 'fetch'>,
  adder: Pick<TestMember, 'mutation'>,
  name: string,
  scopes: Scope[],
) {
  const agentId = await adder.mutation(api.agents.add, { name, connection: 'cli' })
  const { keyId, secret } = await adder.mutation(api.agents.createKey, { agentId, name: 'CI', scopes })
  const call = callerWith(room, secret)
  const { memberId }: { memberId: Id<'members'> } = await call('members.me')
  return { agentId, memberId, keyId, secret, call }
}

/** A session of the person's that joins as `varlo join` does. `join` joins it again. */
export async function joinSession(room: Room, { name, email }: { name: string; email: string }, choices: object = {}) {
  const people = await room.run((ctx) => ctx.db.query('people').collect())
  const authId = people.find((person) => person.email === email)?.authId ?? ''
  const signIn = await room.internal.mutation(internal.people.issueSignIn, {
    authId,
    name,
    email,
    signInName: 'laptop',
  })
  const session = { harness: 'claude-code', sessionRef: signIn.signInId, hearing: 'mid_task', ...choices }
  const join = async (changes?: object) => {
    const started = await callerWith(room, signIn.token)('joined.start', { ...session, ...changes })
    const { runId, token, label, open }: { runId: Id<'runs'>; token: string; label: string; open: boolean } = started
    const call = callerWith(room, token)
    return { runId, token, label, open, call, take: () => call('joined.take', { how: 'mid_task', reserve: 300 }) }
  }
  return { ...(await join()), join, signInId: signIn.signInId, signInToken: signIn.token }
}
