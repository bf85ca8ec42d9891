import type { ComponentProps } from 'react'
import { Badge } from '../../components/Badge'
import { HarnessMark, MemberFace } from '../../components/Faces'
import { Icon } from '../../components/Icon'
import { ContextMenu, MenuItem } from '../../components/Menu'
import type { Row } from '../../components/Row'
import { useCloseConversation } from '../../lib/navigation/closeConversation'
import { usePresence } from '../../lib/people/presence'
import type { Channel } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { unreadHeard } from './conversationRules'
import { PlaceRow } from './PlaceRow'

const FACE_SIZE = 32

export function ChannelRow({ channel }: { channel: Channel }) {
  return <ConversationRow channel={channel} icon={channel.kind === 'private' ? 'lock' : 'hash'} />
}

export function DirectMessageRow({ channel }: { channel: Channel }) {
  const close = useCloseConversation()
  return (
    <ContextMenu
      label="Conversation"
      trigger={<ConversationRow channel={channel} tall lead={<Other channel={channel} />} />}
    >
      <MenuItem onClick={() => close(channel.channelId)}>Close conversation</MenuItem>
    </ContextMenu>
  )
}

function ConversationRow({ channel, ...row }: ComponentProps<typeof Row> & { channel: Channel }) {
  const unread = unreadHeard(channel)
  return (
    <PlaceRow
      {...row}
      to={{ name: 'channel', channelId: channel.channelId }}
      tone={unread > 0 ? 'unread' : undefined}
      end={<UnreadBadges unread={unread} mentions={channel.mentions} />}
    >
      {channel.name}
      {channel.kind === 'private' && <span className="unseen">, private</span>}
    </PlaceRow>
  )
}

/** The picture of whoever the direct message is with. */
function Other({ channel }: { channel: Channel }) {
  const { me, members } = useSession()
  const presenceOf = usePresence()
  const run = channel.runs?.[0]
  if (run) return <HarnessMark harness="run" size={FACE_SIZE} title={run.label} />
  const other = channel.members?.find((member) => member.memberId !== me.memberId)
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
