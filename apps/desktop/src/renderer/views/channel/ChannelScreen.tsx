import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { ChannelMessageRows } from '../../components/chat/ChannelMessageRows'
import { TitleRow } from '../../components/TitleRow'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { INBOX_ROUTE, type SearchSpec } from '../../lib/navigation/routes'
import type { ChannelId, MessageId } from '../../lib/room/records'
import { useZozuQuery } from '../../lib/session'
import { ChannelBoundary } from './ChannelBoundary'
import { ChannelView } from './ChannelView'
import { channelIcon } from './channelWords'

interface ChannelScreenProps {
  channelId: ChannelId
  messageId?: MessageId
  search?: SearchSpec
}

export function ChannelScreen({ channelId, messageId, search }: ChannelScreenProps) {
  const nav = useNav()
  const { messageVisits } = usePlace()
  const channels = useZozuQuery(api.channels.list, {})
  const channel = channels?.find((row) => row.channelId === channelId)
  // A conversation that the member has lost keeps its heading.
  const [lastSeen, setLastSeen] = useState(channel)
  if (channel && channel.name !== lastSeen?.name) setLastSeen(channel)

  const title = lastSeen?.name ?? <span className="hush">Not available</span>
  return (
    <ChannelBoundary
      inChannel={channels && channel !== undefined}
      header={<TitleRow ruled icon={lastSeen && channelIcon(lastSeen)} title={title} />}
      onLeave={() => nav.go(INBOX_ROUTE)}
    >
      <ChannelMessageRows channels={channels}>
        <ChannelView channelId={channelId} channel={channel} focus={messageId} visit={messageVisits} search={search} />
      </ChannelMessageRows>
    </ChannelBoundary>
  )
}
