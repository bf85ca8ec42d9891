import { api } from '@varlo/backend/api'
import { mentionTokens } from '@varlo/backend/lib/mentionTokens'
import { useMemo } from 'react'
import { useSession, useSoftZozuQuery } from '../../lib/session'
import type { MentionNames } from './markdown/markMentions'

type Named = { memberId: string; name: string }

const NOBODY: readonly Named[] = []

/** Names the members that a text mentions, for a short conversation: its rows are drawn again with the member list. */
export function useMemberNames(text: string): MentionNames {
  const { members, me } = useSession()
  const former = useFormerMembers(text)
  return useMemo(() => {
    const nameOf = (id: string) => [...members, ...former].find(({ memberId }) => memberId === id)?.name
    return { nameOf, me: me.memberId }
  }, [members, former, me.memberId])
}

/** Those who left, asked for only where a text names somebody who isn't in the team. */
export function useFormerMembers(text: string): readonly Named[] {
  const { members } = useSession()
  const namesOthers = useMemo(() => {
    const ids = mentionTokens(text).flatMap(({ id, run }) => (run ? [] : [id]))
    return ids.some((id) => !members.some(({ memberId }) => memberId === id))
  }, [text, members])
  return useSoftZozuQuery(api.teams.formerMembers, namesOthers ? {} : 'skip') ?? NOBODY
}
