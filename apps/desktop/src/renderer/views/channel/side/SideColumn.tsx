import type { Mentionable } from '@varlo/backend/lib/mentions'
import { ViewBoundary } from '../../../components/ViewBoundary'
import { useNav } from '../../../lib/navigation/nav'
import type { Channel, ChannelId, MessageId, SearchResult } from '../../../lib/room/records'
import { TranscriptPanel } from '../../call/history/TranscriptPanel'
import { onDemand } from '../../onDemand'
import { channelTitle } from '../channelWords'
import { PeoplePanel } from '../people/PeoplePanel'
import type { ReadMarks } from '../reading/useReadMarks'
import { useConversation } from '../useConversation'
import { PinnedPanel } from './PinnedPanel'
import { Replies } from './Replies'
import { SearchPanel } from './SearchPanel'
import type { Side } from './useSide'

const BrowserDock = onDemand(async () => (await import('../../browser/BrowserDock')).BrowserDock)

interface SideColumnProps {
  channelId: ChannelId
  channel: Channel | undefined
  focus: MessageId | undefined
  side: Side
  members: Mentionable[]
  marks: ReadMarks
  onJump: (messageId: MessageId) => void
  onClose: () => void
  onToggleBrowserSize: () => void
}

export function SideColumn(props: SideColumnProps) {
  const { channelId, channel, focus, side, members, marks, onJump, onClose, onToggleBrowserSize } = props
  const nav = useNav()
  const conversation = useConversation(channel)
  const { kind, thread, search } = side

  function openResult(result: SearchResult) {
    // The route names it already, so going there would change nothing.
    if (result.messageId === focus) onJump(focus)
    else nav.go({ name: 'channel', channelId: result.channelId, messageId: result.messageId, search })
  }

  if (side.browser) {
    return (
      <ViewBoundary>
        <BrowserDock
          channelId={channelId}
          channelName={channel?.name ?? 'channel'}
          size={side.browser}
          onToggleSize={onToggleBrowserSize}
          onClose={onClose}
        />
      </ViewBoundary>
    )
  }
  if (thread) {
    return (
      <Replies
        key={thread.parent.messageId}
        channel={channel}
        thread={thread}
        members={members}
        onShown={marks.maybeMarkRead}
        onSent={marks.endHold}
        onBack={search && (() => side.showSearch(search))}
        onClose={onClose}
      />
    )
  }
  if (side.transcriptOf) return <TranscriptPanel callId={side.transcriptOf} onClose={onClose} />
  if (kind === 'pins') {
    return (
      <PinnedPanel
        channelId={channelId}
        title={channelTitle(channel)}
        members={members}
        onJump={onJump}
        onClose={onClose}
      />
    )
  }
  if (kind === 'search' && search) {
    return (
      <SearchPanel spec={search} current={focus} onChange={side.showSearch} onOpen={openResult} onClose={onClose} />
    )
  }
  return kind === 'people' && <PeoplePanel channel={conversation} onClose={onClose} />
}
