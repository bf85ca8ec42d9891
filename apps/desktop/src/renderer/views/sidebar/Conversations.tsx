import { memo } from 'react'
import { Heading } from '../../components/Heading'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import { Row } from '../../components/Row'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { usePopoverButton } from '../../lib/navigation/shellDialogs'
import { hasUnread, usePairStartButton, usePairs } from '../../lib/pairs'
import { useStoredFlag } from '../../lib/preferences/storedFlag'
import type { Channel, Project } from '../../lib/room/records'
import { ChannelRow, DirectMessageRow } from './ConversationRows'
import { inSidebarOrder, showsConversation } from './conversationRules'
import { PairsNav } from './PairsNav'

/** What is live, and behind a fold all the rest. */
export function Conversations({ channels, projects }: { channels: Channel[]; projects: Project[] }) {
  const nav = useNav()
  const { view, route } = usePlace()
  const [showsAll, setShowsAll] = useStoredFlag('varlo.sidebar.allConversations', false)
  const openId = view.name === 'channel' ? view.channelId : undefined
  const shown = inSidebarOrder(channels, projects).filter((channel) =>
    showsConversation(channel, channel.channelId === openId, showsAll),
  )
  const { pairs = [], more } = usePairs()
  const livePairs = pairs.filter((pair) => hasUnread(pair) || (view.name === 'pair' && view.pairId === pair.pairId))
  const hasFolded =
    channels.some((channel) => !channel.closed && !shown.includes(channel)) || livePairs.length < pairs.length || more

  return (
    <>
      <Heading actions={<NewConversationButtons />}>Conversations</Heading>
      {shown.map((channel) =>
        channel.kind === 'direct' ? (
          <DirectMessageRow key={channel.channelId} channel={channel} />
        ) : (
          <ChannelRow key={channel.channelId} channel={channel} />
        ),
      )}
      <PairsNav
        bare
        pairs={showsAll ? pairs : livePairs}
        more={showsAll ? more : undefined}
        currentPairId={route.name === 'pair' ? route.pairId : undefined}
        onOpen={(pairId) => nav.go({ name: 'pair', pairId })}
      />
      {(hasFolded || showsAll) && (
        <Row
          tone="quiet"
          lead={<Icon name={showsAll ? 'chevron' : 'chevron-down'} className="sidebar-fold-mark" />}
          aria-expanded={showsAll}
          onClick={() => setShowsAll(!showsAll)}
        >
          {showsAll ? 'Show less' : 'All conversations'}
        </Row>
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
