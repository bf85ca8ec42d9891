import { api } from '@varlo/backend/api'
import { IconButton } from '../../../components/IconButton'
import { Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../../components/Menu'
import { useCloseConversation } from '../../../lib/closeConversation'
import type { Channel } from '../../../lib/records'
import { useAct } from '../../../lib/session'

const LEVELS = [
  { value: 'all', label: 'All messages' },
  { value: 'mentions', label: 'Mentions and replies' },
  { value: 'none', label: 'Nothing' },
] as const

export function ChannelMenu({ channel, onMarkRead }: { channel: Channel; onMarkRead: () => void }) {
  const { channelId, kind, notify, unread } = channel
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
      <MenuItem disabled={unread === 0} end={unread === 0 && 'All messages read'} onClick={onMarkRead}>
        Mark as read
      </MenuItem>
      {kind === 'direct' && <MenuItem onClick={() => close(channelId, true)}>Close conversation</MenuItem>}
    </Menu>
  )
}
