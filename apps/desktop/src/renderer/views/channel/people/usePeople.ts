import { api } from '@varlo/backend/api'
import { type MemberPresence, usePresence } from '../../../lib/people/presence'
import { useSession, useSoftZozuQuery } from '../../../lib/session'
import type { Conversation } from '../useConversation'
import { audience, type PersonEntry } from './personEntries'

const HERE: MemberPresence = { presence: 'active', label: 'Active', lastSeenAt: undefined }

export function usePeople(channel: Conversation | undefined): PersonEntry[] {
  const { me, members } = useSession()
  const presenceOf = usePresence()
  const listed = audience(channel, members)
  const roster = useSoftZozuQuery(api.teams.roster, listed.some(({ kind }) => kind === 'agent') ? {} : 'skip')
  return listed.map((member) => {
    const isMe = member.memberId === me.memberId
    const entry = roster?.find((row) => row.kind === 'agent' && row.memberId === member.memberId)
    return {
      member,
      me: isMe,
      presence: isMe ? HERE : presenceOf(member.memberId),
      agent: member.kind === 'agent' ? { state: entry?.state ?? 'idle', line: entry?.line } : undefined,
    }
  })
}
