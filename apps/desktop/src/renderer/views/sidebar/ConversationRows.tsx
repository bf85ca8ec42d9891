import { type ComponentProps, memo } from 'react'
import { Badge } from '../../components/Badge'
import { HarnessMark, MemberFace } from '../../components/Faces'
import { Icon } from '../../components/Icon'
import { ContextMenu, MenuItem } from '../../components/Menu'
import type { Row } from '../../components/Row'
import { useCloseConversation } from '../../lib/navigation/closeConversation'
import { usePresence } from '../../lib/people/presence'
import type { Conversation } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { PlaceRow } from './PlaceRow'

const FACE_SIZE = 32

interface ConversationRowProps {
  conversation: Conversation
  unread: number
  mentions: number
}

export const ChannelRow = memo(function ChannelRow(props: ConversationRowProps) {
  return <ConversationRow {...props} icon={props.conversation.kind === 'private' ? 'lock' : 'hash'} />
})

export const DirectMessageRow = memo(function DirectMessageRow(props: ConversationRowProps) {
  const { conversation } = props
  const close = useCloseConversation()
  return (
    <ContextMenu
      label="Conversation"
      trigger={<ConversationRow {...props} tall lead={<Other conversation={conversation} />} />}
    >
      <MenuItem onClick={() => close(conversation.channelId)}>Close conversation</MenuItem>
    </ContextMenu>
  )
})

function ConversationRow({
  conversation,
  unread,
  mentions,
  ...row
}: ComponentProps<typeof Row> & ConversationRowProps) {
  const { channelId, name, kind } = conversation
  return (
    <PlaceRow
      {...row}
      data-beside-writing
      to={{ name: 'channel', channelId }}
      tone={unread > 0 ? 'unread' : undefined}
      end={<UnreadBadges unread={unread} mentions={mentions} />}
    >
      {name}
      {kind === 'private' && <span className="unseen">, private</span>}
    </PlaceRow>
  )
}

/** The picture of whoever the direct message is with. */
function Other({ conversation }: { conversation: Conversation }) {
  const { me, members } = useSession()
  const presenceOf = usePresence()
  const run = conversation.runs?.[0]
  if (run) return <HarnessMark harness="run" size={FACE_SIZE} title={run.label} />
  const other = conversation.members?.find((member) => member.memberId !== me.memberId)
  if (!other) return <Icon name="user" size={16} />
  return <MemberFace member={other} members={members} size={FACE_SIZE} presence={presenceOf(other.memberId)} />
}

function UnreadBadges({ unread, mentions }: { unread: number; mentions: number }) {
  if (mentions === 0) return unread > 0 && <span className="unseen">, {unread} unread</span>
  return (
    <Badge urgent label={`${mentions} ${mentions === 1 ? 'mention' : 'mentions'}`}>
      @{mentions > 99 ? '99+' : mentions}
    </Badge>
  )
}
