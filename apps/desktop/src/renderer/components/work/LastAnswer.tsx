import type { RunCardClock } from '../../lib/react/useNow'
import { useToday } from '../../lib/react/useToday'
import type { Run } from '../../lib/room/records'
import { agoText, formatTime } from '../../lib/words/format'
import { Cmd } from '../Cmd'
import { useClockText } from './useClockText'

interface AnswerProps {
  answer: NonNullable<Run['lastAnswer']>
  me: string
  clock: RunCardClock
}

/** Who answered a run's last approval, and how. */
export function LastAnswer({ answer, me, clock }: AnswerProps) {
  const { action, by } = answer
  return (
    <p className="small hush">
      {whoAnswered(answer, me)} {action && <Cmd>{action}</Cmd>}
      {by.kind === 'agent' && by.addedBy && `, for ${by.addedBy.name}`} <AnswerAge answer={answer} clock={clock} />
    </p>
  )
}

/** "You allowed", "Ben denied". */
export function whoAnswered({ by, answer }: AnswerProps['answer'], me: string): string {
  return `${by.memberId === me ? 'You' : by.name} ${answer === 'allow' ? 'allowed' : 'denied'}`
}

export function AnswerAge({ answer: { at }, clock }: Omit<AnswerProps, 'me'>) {
  useToday()
  return <span title={formatTime(at)}>{useClockText(clock, (now) => agoText(at, now))}</span>
}
