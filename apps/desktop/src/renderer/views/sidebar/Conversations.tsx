import { memo, useMemo } from 'react'
import { Heading } from '../../components/Heading'
import { IconButton } from '../../components/IconButton'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { usePopoverButton } from '../../lib/navigation/shellDialogs'
import { hasUnread, usePairStartButton, usePairs } from '../../lib/pairs'
import { useStoredFlag } from '../../lib/preferences/storedFlag'
import { useSteadyHandler } from '../../lib/react/useSteady'
import type { ChannelId, Conversation, Project, Reading } from '../../lib/room/records'
import { ChannelRow, DirectMessageRow } from './ConversationRows'
import { inSidebarOrder, showsConversation, unreadHeard } from './conversationRules'
import { FoldRow } from './FoldRow'
import { PairsNav } from './PairsNav'

interface ConversationsProps {
  conversations: Conversation[]
  projects: Project[]
  readings: ReadonlyMap<ChannelId, Reading>
}

/** What is live, and behind a fold all the rest. */
export function Conversations({ conversations, projects, readings }: ConversationsProps) {
  const nav = useNav()
  const { view, route } = usePlace()
  const [showsAll, setShowsAll] = useStoredFlag('varlo.sidebar.allConversations', false)
  const ordered = useMemo(() => inSidebarOrder(conversations, projects, readings), [conversations, projects, readings])
  const openId = view.name === 'channel' ? view.channelId : undefined
  const isLive = ({ channelId }: Conversation) =>
    showsConversation(readings.get(channelId), channelId === openId, showsAll)
  const quiet = ordered.filter((one) => {
    const reading = readings.get(one.channelId)
    return reading && !reading.closed && !isLive(one)
  })
  const fold = useSteadyHandler(() => setShowsAll(!showsAll))
  const { pairs = [], more } = usePairs()
  const livePairs = pairs.filter((pair) => hasUnread(pair) || (view.name === 'pair' && view.pairId === pair.pairId))
  const hidesPairs = livePairs.length < pairs.length || more !== undefined
  // A fold takes as much room as a single row in it. So a new team's only channel stays in sight.
  const folded = quiet.length === 1 && !hidesPairs ? [] : quiet
  const shown = ordered.filter((one) => isLive(one) || (quiet.includes(one) && folded.length === 0))
  const hasFolded = folded.length > 0 || hidesPairs

  return (
    <>
      <Heading actions={<NewConversationButtons />}>Conversations</Heading>
      {shown.map((conversation) => {
        const { channelId, kind } = conversation
        const reading = readings.get(channelId)
        const row = { conversation, unread: unreadHeard(reading), mentions: reading?.mentions ?? 0 }
        return kind === 'direct' ? (
          <DirectMessageRow key={channelId} {...row} />
        ) : (
          <ChannelRow key={channelId} {...row} />
        )
      })}
      <PairsNav
        bare
        pairs={showsAll ? pairs : livePairs}
        more={showsAll ? more : undefined}
        currentPairId={route.name === 'pair' ? route.pairId : undefined}
        onOpen={(pairId) => nav.go({ name: 'pair', pairId })}
      />
      {(hasFolded || showsAll) && (
        <FoldRow isUnfolded={showsAll} onClick={fold}>
          {showsAll ? 'Show less' : 'All conversations'}
        </FoldRow>
      )}
    </>
  )
}

const NewConversationButtons = memo(function NewConversationButtons() {
  const direct = usePopoverButton((anchor) => ({ name: 'newDirectMessage', anchor }))
  const channel = usePopoverButton((anchor) => ({ name: 'newChannel', anchor }))
  const pair = usePairStartButton()
  return (
    <>
      <IconButton small icon="user" label="New direct message" aria-haspopup="dialog" {...direct} />
      <IconButton small icon="hash" label="New channel" aria-haspopup="dialog" {...channel} />
      <IconButton small icon="link" label="Start or join a Pair" {...pair} />
    </>
  )
})
