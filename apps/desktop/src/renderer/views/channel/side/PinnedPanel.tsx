import { api } from '@varlo/backend/api'
import type { Mentionable } from '@varlo/backend/lib/mentions'
import { Button } from '../../../components/Button'
import { MessageItem } from '../../../components/chat/MessageItem'
import { Empty } from '../../../components/Empty'
import type { ChannelId, MessageId } from '../../../lib/room/records'
import { useZozuQuery } from '../../../lib/session'
import { SidePanel } from './SidePanel'

interface PinnedPanelProps {
  channelId: ChannelId
  title: string
  members: Mentionable[]
  onJump: (messageId: MessageId) => void
  onClose: () => void
}

export function PinnedPanel({ channelId, title, members, onJump, onClose }: PinnedPanelProps) {
  const pins = useZozuQuery(api.channels.pins, { channelId })
  return (
    <SidePanel
      label="Pinned messages"
      icon="pushpin"
      title="Pinned"
      beside={pins?.length || undefined}
      closeLabel="Close pinned messages"
      onClose={onClose}
    >
      <div className="channel-side-body">
        {pins?.length === 0 && <Empty>No pinned messages in {title}.</Empty>}
        {pins?.map((message) => (
          <div key={message.messageId} className="channel-pin">
            <MessageItem message={message} members={members} everyone inReplies inPins />
            <footer>
              <span className="help grow cut">Pinned by {message.pinned?.by.name}</span>
              <Button small variant="quiet" flush="end" onClick={() => onJump(message.messageId)}>
                Jump
              </Button>
            </footer>
          </div>
        ))}
      </div>
    </SidePanel>
  )
}
