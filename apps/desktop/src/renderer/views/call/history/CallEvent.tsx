import { Icon } from '../../../components/Icon'
import { timeOfDay } from '../../../lib/chat/messageTimes'
import { useToday } from '../../../lib/react/useToday'
import type { CallRecord } from '../../../lib/room/records'
import { type CallEventKind, eventWords } from './callHistory'
import './history.css'

export function CallEvent({ call, kind, more }: { call: CallRecord; kind: CallEventKind; more: CallRecord[] }) {
  useToday()
  const { who, did, aside } = eventWords(call, kind, more)
  const at = kind === 'ended' ? (call.endedAt ?? call.startedAt) : call.startedAt
  const fullTimes = [at, ...more.map(({ startedAt }) => startedAt)].map((time) => new Date(time).toLocaleString())
  return (
    <p className="call-event" role="note">
      <Icon name="volume" /> {who && <b>{who}</b>} {did} {aside && <span className="hush">{aside}</span>}{' '}
      <time className="hush" dateTime={new Date(at).toISOString()} title={fullTimes.join('\n')}>
        {timeOfDay(at)}
      </time>
    </p>
  )
}
