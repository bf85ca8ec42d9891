import type { ComponentProps } from 'react'
import { MemberFace } from '../Faces'

/** A member in a conversation. A message's author carries their own look, so `members` is only for bare names. */
export function ConversationFace({ member, members = [member], ...face }: ComponentProps<typeof MemberFace>) {
  return <MemberFace {...face} member={member} members={members} />
}
