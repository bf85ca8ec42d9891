import { Notice } from '../../components/Notice'
import { whoAnswered } from '../../components/work/LastAnswer'
import { AllowOrDeny, PromptText, type RunPromptProps } from '../../components/work/RunPrompt'
import { useClockText } from '../../components/work/useClockText'
import { useSession } from '../../lib/session'
import { answerDetail, answerLocked, answerState } from '../../lib/states'
import { isStopPending } from '../../lib/work/work'

type RunQuestionProps = Omit<RunPromptProps, 'me'>

export function RunQuestion(props: RunQuestionProps) {
  const { run, machineOffline } = props
  if (run.state !== 'waiting' || !run.prompt || isStopPending(run)) return null
  return (
    <Notice className="run-prompt" tone={machineOffline ? 'plain' : 'waiting'}>
      <PromptText prompt={run.prompt} />
      {run.prompt.kind === 'approval' && <Approval {...props} />}
    </Notice>
  )
}

function Approval({ run, clock, machineOffline, machinePresencePending }: RunQuestionProps) {
  const { me } = useSession()
  const delivery = useClockText(clock, (now) => answerState(run, now))
  const detail = answerDetail(delivery)
  const machine = run.machine?.name

  if (detail && answerLocked(delivery)) return <Status text={detail} />
  if (!run.mayAnswer) return null
  if (machinePresencePending) return <Status text={`Checking ${machine ?? 'machine'}…`} />
  if (machineOffline) return <Status text={`${machine ?? 'Its machine'} is offline, so an answer can't reach it.`} />
  if (delivery === 'sending' && run.lastAnswer) {
    return <Status text={`${whoAnswered(run.lastAnswer, me.memberId)} it. Waiting on ${machine ?? 'the machine'}.`} />
  }
  return <AllowOrDeny key={run.prompt?.promptId} run={run} failure={detail} from="inbox" />
}

function Status({ text }: { text: string }) {
  return (
    <p className="small soft" role="status">
      {text}
    </p>
  )
}
