import { api } from '@varlo/backend/api'
import type { RunCardClock } from '../../lib/react/useNow'
import { track } from '../../lib/reports/analytics'
import type { Run } from '../../lib/room/records'
import { useActOnce } from '../../lib/session'
import {
  type AnswerDelivery,
  answerDetail,
  answerLocked,
  answerState,
  legacyAnswerDeadline,
  withoutAction,
} from '../../lib/states'
import { isStopPending } from '../../lib/work/work'
import { Button } from '../Button'
import { Tag } from '../Chip'
import { Cmd, Sentence } from '../Cmd'
import { Notice } from '../Notice'
import { AnswerAge, whoAnswered } from './LastAnswer'
import { useClockText } from './useClockText'
import './RunCard.css'

export interface RunPromptProps {
  run: Run
  /** The viewer's member id. */
  me: string
  clock: RunCardClock
  /** Whether its machine is online isn't known yet. */
  machinePresencePending: boolean
  machineOffline: boolean
}

type Prompt = NonNullable<Run['prompt']>

/** What a waiting run asks, and how it can be answered. Nothing for any other run. */
export function RunPrompt(props: RunPromptProps) {
  const { run, me, clock, machineOffline } = props
  const { prompt, lastAnswer } = run
  const delivery = useClockText(clock, (now) => answerState(run, now), legacyAnswerDeadline(run) !== undefined)
  if (run.state !== 'waiting' || !prompt || isStopPending(run)) return null
  const isAskedAgain = delivery === 'none' && prompt.action && lastAnswer?.action === prompt.action
  return (
    <Notice className="run-prompt" tone={machineOffline ? 'plain' : 'waiting'}>
      {isAskedAgain && (
        <p className="small soft">
          <Tag boxed>Asked again</Tag> {whoAnswered(lastAnswer, me)} this{' '}
          <AnswerAge answer={lastAnswer} clock={clock} />.
        </p>
      )}
      <PromptText prompt={prompt} />
      <Answering {...props} prompt={prompt} delivery={delivery} />
    </Notice>
  )
}

export function PromptText({ prompt: { text, action } }: { prompt: Prompt }) {
  if (!action) {
    return (
      <p>
        <Sentence>{text}</Sentence>
      </p>
    )
  }
  return (
    <p>
      {withoutAction(text, action) || 'Wants to run'} <Cmd>{action}</Cmd>
    </p>
  )
}

function Answering({
  run,
  me,
  prompt,
  delivery,
  ...props
}: RunPromptProps & { prompt: Prompt; delivery: AnswerDelivery }) {
  const { lastAnswer, machine } = run
  const detail = answerDetail(delivery)
  if (delivery === 'sending' && lastAnswer) {
    return (
      <p className="small soft" role="status">
        {whoAnswered(lastAnswer, me)} it <AnswerAge answer={lastAnswer} clock={props.clock} />. Waiting on{' '}
        {machine?.name ?? 'the machine'}.
      </p>
    )
  }
  if (detail && answerLocked(delivery)) {
    return (
      <p className="small soft" role="status">
        {detail}
      </p>
    )
  }
  if (prompt.kind === 'approval') {
    if (props.machinePresencePending) return null
    if (props.machineOffline) {
      return <p className="small soft">{machine?.name ?? 'Its machine'} is offline, so an answer can't reach it.</p>
    }
    if (run.mayAnswer) return <AllowOrDeny key={prompt.promptId} run={run} failure={detail} from="task" />
  }
  const others = whoAnswersWhere(run, me)
  return others && <p className="small soft">{others}</p>
}

/** For what the viewer can't answer in the card. Who is in control stands above it already. */
function whoAnswersWhere({ prompt, driver, threadRef, joined, canReply }: Run, me: string): string | undefined {
  if (prompt?.kind === 'approval') {
    const person = driver?.addedBy ?? driver
    return person ? `${person.name} can answer from their Inbox.` : 'Whoever started it or an admin can answer.'
  }
  if (canReply) return 'Answer from your Inbox.'
  const place = threadRef ? 'in the thread' : 'in the terminal'
  if (joined) return undefined
  return driver && driver.memberId !== me ? `${driver.name} can answer ${place}.` : `Answer ${place}.`
}

interface AllowOrDenyProps {
  run: Run
  /** Why the last answer didn't arrive. */
  failure: string | undefined
  /** Where the answer counts as given, in the usage figures. */
  from?: 'task' | 'inbox'
}

/** Give it the prompt's id as its key: a new prompt gets fresh buttons. */
export function AllowOrDeny({ run: { runId, prompt }, failure, from }: AllowOrDenyProps) {
  const [send, isSending] = useActOnce(api.inbox.answer)

  async function give(answer: 'allow' | 'deny') {
    const isTaken = await send({ runId, answer, promptId: prompt?.promptId ?? '' })
    if (isTaken && from) track('approval_answered', { answer, from })
  }

  return (
    <>
      {failure && (
        <p className="small bad" role="status">
          {failure}
        </p>
      )}
      <div className="run-actions">
        <Button variant="primary" pending={isSending} onClick={() => give('allow')}>
          Allow
        </Button>
        <Button pending={isSending} onClick={() => give('deny')}>
          Deny
        </Button>
      </div>
    </>
  )
}
