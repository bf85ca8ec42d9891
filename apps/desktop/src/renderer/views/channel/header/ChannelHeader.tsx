import { memo } from 'react'
import { Chip } from '../../../components/Chip'
import { IconButton } from '../../../components/IconButton'
import { TitleRow } from '../../../components/TitleRow'
import type { Conversation } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { CallHeaderActions } from '../../call/CallArea'
import { channelIcon } from '../channelWords'
import type { Side } from '../side/useSide'
import { BrowserButton } from './BrowserButton'
import { ChannelMembers } from './ChannelMembers'
import { ChannelMenu } from './ChannelMenu'
import { AgentState, DirectFaces, onlyOtherIn, PresenceWords } from './DirectWho'
import './header.css'

interface ChannelHeaderProps {
  channel: Conversation | undefined
  panel: Side['kind']
  onTogglePeople: () => void
  onTogglePins: () => void
  isBrowserOpen: boolean
  onToggleBrowser: () => void
  onMarkRead: () => void
  onFocusLost: () => void
}

export const ChannelHeader = memo(function ChannelHeader(props: ChannelHeaderProps) {
  const { channel, panel, onTogglePeople, onTogglePins, onMarkRead } = props
  const { me } = useSession()
  if (!channel) return <TitleRow ruled title={<span className="hush">Loading…</span>} />
  const other = onlyOtherIn(channel, me.memberId)
  const showsReplies = panel === 'replies'
  const peopleHint = showsReplies ? 'Close replies to view people' : 'People'

  return (
    <TitleRow
      ruled
      className="channel-header"
      lead={channel.kind === 'direct' && <DirectFaces channel={channel} size={24} />}
      icon={channelIcon(channel)}
      title={
        <>
          {channel.kind === 'private' && <span className="unseen">Private channel </span>}
          {channel.name}
        </>
      }
      beside={
        <>
          {other?.kind === 'agent' && <AgentState memberId={other.memberId} />}
          {other?.kind === 'person' && <PresenceWords memberId={other.memberId} />}
          <OutputHeadNote channel={channel} />
        </>
      }
    >
      {channel.kind === 'private' && <ChannelMembers channel={channel} />}
      <CallHeaderActions channelId={channel.channelId} onFocusLost={props.onFocusLost} />
      <BrowserButton channelId={channel.channelId} open={props.isBrowserOpen} onToggle={props.onToggleBrowser} />
      <IconButton
        icon="people"
        label="People"
        hint={panel === 'people' ? 'Hide people' : peopleHint}
        pressed={panel === 'people'}
        aria-disabled={showsReplies}
        onClick={showsReplies ? undefined : onTogglePeople}
      />
      <IconButton icon="pushpin" label="Pinned messages" pressed={panel === 'pins'} onClick={onTogglePins} />
      <ChannelMenu channel={channel} onMarkRead={onMarkRead} />
    </TitleRow>
  )
})

/** A direct message's run hears all of it, so the header says who else sees that run's output. */
function OutputHeadNote({ channel }: { channel: Conversation }) {
  const warned = channel.runs?.filter(({ warning, seenBy }) => warning && seenBy) ?? []
  if (warned.length === 0) return null
  const warnings = warned.map(({ warning }) => warning).join(' ')
  const isSeenByTeam = warned.some(({ seenBy }) => seenBy === 'team')
  return (
    <Chip icon="eye" role="note" aria-label={warnings} title={warnings}>
      <span className="cut">Output visible {isSeenByTeam ? 'to the whole team' : 'outside this direct message'}</span>
    </Chip>
  )
}
