import { api } from '@varlo/backend/api'
import { IconButton } from '../../../components/IconButton'
import { Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../../components/Menu'
import { useCloseConversation } from '../../../lib/navigation/closeConversation'
import type { ChannelId } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import type { Conversation } from '../useConversation'

const LEVELS = [
  { value: 'all', label: 'All messages' },
  { value: 'mentions', label: 'Mentions and replies' },
  { value: 'none', label: 'Nothing' },
] as const

export function ChannelMenu({ channel, onMarkRead }: { channel: Conversation; onMarkRead: () => void }) {
  const { channelId, kind, notify } = channel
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
  const isAllRead = !useZozuQuery(api.channels.list, {})?.find((row) => row.channelId === channelId)?.unread
  return (
    <MenuItem disabled={isAllRead} end={isAllRead && 'All messages read'} onClick={onClick}>
      Mark as read
    </MenuItem>
  )
}
