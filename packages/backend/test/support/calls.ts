import { api } from '../../convex/_generated/api'
import type { Id } from '../../convex/_generated/dataModel'
import type { Room } from './rooms'
import { addAgentWithKey } from './talk'
import type { TestMember } from './teams'

/** Nothing listens there: enough for everything but sound and pictures. */
export const CALL_SETTINGS = {
  LIVEKIT_URL: 'ws://127.0.0.1:9',
  LIVEKIT_API_KEY: 'test',
  LIVEKIT_API_SECRET: 'a secret',
}

/** A call in a private channel, which the member is still in, and whose notes an agent has posted. */
export async function callWithNotes(
  room: Pick<Room, 'fetch'>,
  member: Pick<TestMember, 'memberId' | 'query' | 'mutation'>,
  channelId: Id<'channels'>,
  tasks: { title: string; ownerId?: Id<'members'> }[],
  { isPrivate = true } = {},
) {
  const agent = await addAgentWithKey(room, member, 'Scribe', ['zozu.read', 'messages.post'])
  if (isPrivate) await member.mutation(api.channels.addMembers, { channelId, memberIds: [agent.memberId] })
  const { callId, participationId } = await member.mutation(api.calls.join, { channelId })
  const agentJoin = await agent.call('calls.join', { channelId, callId })
  await agent.call('calls.addLines', { callId, lines: [{ memberId: member.memberId, text: 'Let us ship it.' }] })
  await agent.call('calls.leave', { participationId: agentJoin.participationId })
  await agent.call('calls.addNotes', { callId, body: 'We ship.', tasks })
  const [call] = await member.query(api.calls.list, { channelId, limit: 1 })
  return { callId, participationId, agent, proposalIds: call?.proposals.map(({ proposalId }) => proposalId) ?? [] }
}
