import { Button } from '../../../components/Button'
import { Icon } from '../../../components/Icon'
import type { Channel } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { channelIcon, channelTitle } from '../channelWords'
import { AgentState, DirectFaces, onlyOtherIn, othersIn } from '../header/DirectWho'
import type { ShownMessages } from '../useShownMessages'

/** What stands above the oldest of the shown messages. */
export function ListTop({
  channel,
  shown,
  unreadAbove,
}: {
  channel: Channel
  shown: ShownMessages
  unreadAbove: boolean
}) {
  const { messages, mode, paging, hasOlder } = shown
  const [first] = messages
  if (!first) return null
  if (!hasOlder) return mode === 'live' && <ChannelStart channel={channel} />
  if (mode === 'around') {
    return (
      <div className="conversation-older">
        {unreadAbove && 'More unread messages above.'}
        <Button small onClick={() => shown.openAt({ messageId: first.messageId, asRow: true })}>
          Show older messages
        </Button>
      </div>
    )
  }
  const isLoading = paging === 'LoadingMore'
  return (
    <div className="conversation-older">
      {isLoading && 'Loading older messages…'}
      {!isLoading && unreadAbove && (
        <>
          More unread messages above.
          <Button small onClick={() => shown.loadOlder()}>
            Load
          </Button>
        </>
      )}
    </div>
  )
}

function ChannelStart({ channel }: { channel: Channel }) {
  const { me, members } = useSession()
  const icon = channelIcon(channel)
  const isWithOne = othersIn(channel, me.memberId).length + (channel.runs?.length ?? 0) === 1
  const other = onlyOtherIn(channel, me.memberId)
  const adder = members.find(({ memberId }) => memberId === other?.memberId)?.addedBy?.name
  return (
    <div className="conversation-start">
      {!icon && <DirectFaces channel={channel} size={isWithOne ? 64 : 40} />}
      <p className="conversation-start-name">
        {icon && <Icon name={icon} className="hush" />}
        {channel.name}
      </p>
      {other?.kind === 'agent' && <AgentState memberId={other.memberId} />}
      {other?.kind === 'agent' && adder && (
        <p className="hush">
          An agent added by {adder}. It can do at most what {adder} can.
        </p>
      )}
      {icon && <p className="hush">Start of {channelTitle(channel)}.</p>}
    </div>
  )
}
