import { useMemo } from 'react'
import { useSession } from '../../lib/session'
import type { MentionNames } from './markdown/markMentions'

/** Names the members that a text mentions, for a short conversation: its rows are drawn again with the member list. */
export function useMemberNames(): MentionNames {
  const { members, me } = useSession()
  return useMemo(
    () => ({ nameOf: (id: string) => members.find(({ memberId }) => memberId === id)?.name, me: me.memberId }),
    [members, me.memberId],
  )
}
