import type { Prompt } from '@varlo/protocol'
import { Cmd } from '../../components/Cmd'
import { Notice } from '../../components/Notice'
import { QuestionForm, useQuestionDelivery } from '../../components/work/QuestionForm'
import { AllowOrDeny } from '../../components/work/RunPrompt'
import { useClockText } from '../../components/work/useClockText'
import type { RunCardClock } from '../../lib/react/useNow'
import { answerDetail, answerLocked, answerState, withoutAction } from '../../lib/states'
import type { ThreadFacts } from './threadFacts'

const NOT_YOURS = "Only the person in control, the task's owner or an admin can answer it."

interface CardProps {
  facts: ThreadFacts
  prompt: Prompt
  clock: RunCardClock
}

export function WaitingCard(props: CardProps) {
  const { facts, prompt } = props
  const { kind, text, action } = prompt
  const hasForm = kind === 'question' && Boolean(prompt.questions?.length)
  return (
    <Notice className="thread-waiting" tone={facts.isOffline ? 'plain' : 'waiting'}>
      <p role="status">
        <b>{facts.harness} is waiting. </b>
        {!hasForm && (action ? `${withoutAction(text, action) || 'Wants to run'} ` : text)}
        {!hasForm && action && <Cmd>{action}</Cmd>}
      </p>
      {hasForm && <Questions {...props} />}
      {kind === 'approval' && <Approval {...props} />}
      {kind !== 'approval' && !hasForm && !text.includes('T3 Code') && <Hint text="Answer in T3 Code." />}
    </Notice>
  )
}

function Questions({ facts, prompt: { text, promptId = '', questions = [] }, clock }: CardProps) {
  const { run, thread, isOffline } = facts
  const delivery = useQuestionDelivery({ run, promptId, clock })
  if (!thread.answersApprovals || !thread.takesAnswers) {
    const update = 'Update Varlo Roda on this machine to answer here, or answer in T3 Code.'
    return (
      <>
        <p>{text}</p>
        <Hint text={thread.answersApprovals ? update : NOT_YOURS} />
      </>
    )
  }
  if (isOffline || delivery === 'sending') return <OnMachine facts={facts} />
  return <QuestionForm run={run} promptId={promptId} questions={questions} clock={clock} />
}

function Approval({ facts, clock }: CardProps) {
  const { run, thread, isOffline } = facts
  const delivery = useClockText(clock, (now) => answerState(run, now))
  const detail = answerDetail(delivery)
  if (detail && answerLocked(delivery)) return <Hint text={detail} />
  if (!thread.answersApprovals) return <Hint text={NOT_YOURS} />
  if (isOffline || delivery === 'sending') return <OnMachine facts={facts} />
  return <AllowOrDeny run={run} failure={detail} />
}

function OnMachine({ facts: { run, isOffline } }: { facts: ThreadFacts }) {
  const name = run.machine?.name
  if (isOffline) return <Hint text={`${name ?? 'Its machine'} is offline, so an answer can't reach it.`} />
  return <Hint text={`Answer sent. Waiting on ${name ?? 'the machine'}.`} />
}

function Hint({ text }: { text: string }) {
  return (
    <p className="small soft" role="status">
      {text}
    </p>
  )
}
