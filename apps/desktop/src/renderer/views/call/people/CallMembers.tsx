import { Face } from '../../../components/Faces'
import { Icon, type IconName } from '../../../components/Icon'
import { Popover } from '../../../components/Popover'
import { Tip } from '../../../components/Tip'
import { useCall } from '../../../lib/call/callContext'
import { volumeOf } from '../../../lib/call/media/volumes'
import type { CallParticipant, LiveCall } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { PersonRowWithMenu, type Reach } from './TileMenu'
import './people.css'

const SHOWN_IN_SIDEBAR = 5
const FACES_IN_BAR = 3

/** Who is in a call, under its room in the sidebar. */
export function ChannelCallMembers({
  call: { callId, participants },
}: {
  call: Pick<LiveCall, 'callId' | 'participants'>
}) {
  const isHere = useCall().callId === callId
  const unlisted = participants.length - SHOWN_IN_SIDEBAR
  return (
    <ul className="call-members" aria-label="In call">
      {participants.slice(0, SHOWN_IN_SIDEBAR).map((who) => (
        <CallMemberRow key={who.memberId} who={who} reach={isHere ? 'context' : undefined} />
      ))}
      {unlisted > 0 && <li className="call-member hush">{`and ${unlisted} more`}</li>}
    </ul>
  )
}

/** The faces in the call bar, whoever is talking first, and behind them the whole list. */
export function CallWho({ call: { participants }, here }: { call: LiveCall; here: boolean }) {
  const { speaking } = useCall()
  const talks = ({ memberId }: CallParticipant) => here && speaking.has(memberId)
  const sorted = participants.toSorted((one, other) => Number(talks(other)) - Number(talks(one)))
  const trigger = (
    <Tip label={participants.map(({ name }) => name).join(', ')}>
      <button type="button" className="call-who">
        <span className="unseen">{`${participants.length} in call`}</span>
        <span className="call-who-faces" aria-hidden>
          {sorted.slice(0, FACES_IN_BAR).map((who) => (
            <CallFace key={who.memberId} who={who} speaking={talks(who)} />
          ))}
          {participants.length > FACES_IN_BAR && (
            <span className="small hush">+{participants.length - FACES_IN_BAR}</span>
          )}
        </span>
      </button>
    </Tip>
  )
  return (
    <Popover trigger={trigger} label="In call" className="call-who-list" offset={10}>
      <h2 className="menu-label">In call</h2>
      <ul className="call-members">
        {sorted.map((who) => (
          <CallMemberRow key={who.memberId} who={who} reach={here ? 'full' : undefined} />
        ))}
      </ul>
    </Popover>
  )
}

export function CallFace({ who, speaking, size = 24 }: { who: CallParticipant; speaking?: boolean; size?: number }) {
  const member = useSession().members.find(({ memberId }) => memberId === who.memberId)
  return (
    <span className="call-face" data-speaking={speaking || undefined}>
      <Face who={member ?? who} state={who.kind === 'agent' ? 'working' : undefined} size={size} />
    </span>
  )
}

/** With `reach` the viewer is in this call: they see who talks, and can turn each of the others up or down. */
function CallMemberRow({ who, reach }: { who: CallParticipant; reach: Reach | undefined }) {
  const { speaking, volumes } = useCall()
  const isOwn = useSession().me.memberId === who.memberId
  const content = (
    <>
      <CallFace who={who} speaking={reach && speaking.has(who.memberId)} />
      <span className="grow cut">{who.name}</span>
      {who.takesNotes && <Mark icon="transcript" label="Taking notes" />}
      {who.screen && <Mark icon="screen" label="Sharing screen" />}
      {who.camera && <Mark icon="camera" label="Camera on" />}
      {who.muted && <Mark icon="mic-off" label="Muted" />}
      {!isOwn && volumeOf(volumes, who.memberId).voice.muted && <Mark icon="volume-off" label="Muted for you" />}
    </>
  )
  if (!reach || isOwn) return <li className="call-member">{content}</li>
  return (
    <PersonRowWithMenu who={who} reach={reach}>
      {content}
    </PersonRowWithMenu>
  )
}

export function Mark({ icon, label }: { icon: IconName; label: string }) {
  return (
    <span className="call-mark" role="img" aria-label={label} title={label}>
      <Icon name={icon} />
    </span>
  )
}
