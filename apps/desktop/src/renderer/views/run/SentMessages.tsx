import { MemberFace } from '../../components/Faces'
import { useClockText } from '../../components/work/useClockText'
import type { RunCardClock } from '../../lib/react/useNow'
import type { RunMessageList } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { agoText } from '../../lib/words/format'
import { statusText } from './messageWords'

type RunMessageEntry = NonNullable<RunMessageList['messages']>[number]

export function SentMessages({ messages, clock }: { messages: RunMessageEntry[]; clock: RunCardClock }) {
  if (messages.length === 0) return <p className="hush">No messages yet.</p>
  return (
    <ul className="run-drawer-sent" aria-label="Sent to this run">
      {messages.map((message) => (
        <SentMessage key={message.messageId} message={message} clock={clock} />
      ))}
    </ul>
  )
}

function SentMessage({ message, clock }: { message: RunMessageEntry; clock: RunCardClock }) {
  const { members } = useSession()
  const { from, accountable, place, text, status } = message
  const age = useClockText(clock, (now) => agoText(message.at, now))
  const isFromAgent = from.run !== undefined || from.member.kind === 'agent'
  return (
    <li>
      <MemberFace member={from.member} members={members} size={20} />
      <div>
        <p className="run-drawer-sender">
          <b>{from.run?.label ?? from.member.name}</b>
          {isFromAgent && <span className="small hush">{accountable.name} answers for it</span>}
          <span className="small hush">{place ? `${place}, ${age}` : age}</span>
        </p>
        {text === undefined ? (
          <p className="hush">Message hidden.</p>
        ) : (
          <p dir="auto" className="run-drawer-text">
            {text}
          </p>
        )}
        <p className={status === 'failed' ? 'small bad' : 'small hush'}>{statusText(message)}</p>
      </div>
    </li>
  )
}
