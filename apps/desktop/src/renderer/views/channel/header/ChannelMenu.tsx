import { api } from '@varlo/backend/api'
import { IconButton } from '../../../components/IconButton'
import { Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../../components/Menu'
import { useReading } from '../../../lib/chat/reading'
import { useCloseConversation } from '../../../lib/navigation/closeConversation'
import type { ChannelId, Conversation } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'

const LEVELS = [
  { value: 'all', label: 'All messages' },
  { value: 'mentions', label: 'Mentions and replies' },
  { value: 'none', label: 'Nothing' },
] as const

export function ChannelMenu({ channel, onMarkRead }: { channel: Conversation; onMarkRead: () => void }) {
  const { channelId, kind } = channel
  const notify = useReading(channelId)?.notify
  const setNotify = useAct(api.channels.setNotify)
  const close = useCloseConversation()
  return (
    <Menu
      className="channel-menu"
      align="end"
      trigger={<IconButton icon="bell" label="Notifications for this channel" />}
    >
      <MenuGroup label="Tell me about">
        <MenuChoice options={LEVELS} value={notify} onChange={(level) => setNotify({ channelId, level })} />
      </MenuGroup>
      <MenuSeparator />
      <MarkAsRead channelId={channelId} onClick={onMarkRead} />
      {kind === 'direct' && <MenuItem onClick={() => close(channelId)}>Close conversation</MenuItem>}
    </Menu>
  )
}

/** It looks up the count itself, which so matters only while the menu is open. */
function MarkAsRead({ channelId, onClick }: { channelId: ChannelId; onClick: () => void }) {
  const isAllRead = !useReading(channelId)?.unread
  return (
    <MenuItem disabled={isAllRead} end={isAllRead && 'All messages read'} onClick={onClick}>
      Mark as read
    </MenuItem>
  )
}
