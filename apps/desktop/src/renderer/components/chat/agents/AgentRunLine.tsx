import { api } from '@varlo/backend/api'
import { useNav } from '../../../lib/navigation/nav'
import { useNow } from '../../../lib/react/useNow'
import type { Run } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { clock } from '../../../lib/words/format'
import { StateIcon } from '../../StateIcon'
import { Tip } from '../../Tip'
import { AgentAnswer } from './AgentAnswer'
import '../MessageLine.css'

interface AgentRunLineProps {
  run: Run
  agent: string
  question: string
}

/** What the run behind an agent's message is doing now. */
export function AgentRunLine({ run, agent, question }: AgentRunLineProps) {
  const { runId, state, failReason } = run
  const nav = useNav()
  const reply = useAct(api.runs.reply)
  const now = useNow(1000, state === 'working')
  const details = (
    <Tip label="Open run details">
      <button type="button" className="link small" onClick={() => nav.openRun(run)}>
        Details
      </button>
    </Tip>
  )

  if (state === 'waiting') {
    const answer = async (text: string) => (await reply({ runId, text })) !== undefined
    return (
      <AgentAnswer agent={agent} question={question} details={details} onAnswer={run.canReply ? answer : undefined} />
    )
  }
  if (state !== 'working' && state !== 'failed') return null
  return (
    <p className="message-line">
      <StateIcon state={state} withLabel label={state === 'working' ? 'Working' : 'Failed'} />
      {state === 'working' && (
        <span className="state digits" data-state={state}>
          {clock(run.stateChangedAt, now)}
        </span>
      )}
      {state === 'failed' && failReason && <span className="hush cut">{failReason}</span>}
      {details}
    </p>
  )
}
