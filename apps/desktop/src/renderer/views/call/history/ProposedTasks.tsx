import { Button } from '../../../components/Button'
import { ProposalRow } from '../../../components/call/ProposalRow'
import { useNav } from '../../../lib/navigation/nav'
import type { CallRecord, Channel } from '../../../lib/room/records'
import { hasActions } from './callHistory'
import './history.css'

interface ProposedTasksProps {
  call: CallRecord
  channel: Pick<Channel, 'kind' | 'projectId'>
  onOpenTranscript: (callId: CallRecord['callId']) => void
}

export function ProposedTasks({ call, channel, onOpenTranscript }: ProposedTasksProps) {
  const nav = useNav()
  const { callId, proposals, hasTranscript } = call
  const pending = proposals.filter(({ status }) => status === 'pending').length
  if (!hasActions(call)) return null
  return (
    <section className="call-proposed" aria-label="Proposed tasks">
      {proposals.length > 0 && (
        <header>
          <b>Proposed tasks</b>
          <span className="small hush">{pending > 0 ? `${pending} pending` : 'All reviewed'}</span>
        </header>
      )}
      {proposals.map((proposal) => (
        <ProposalRow
          key={proposal.proposalId}
          proposal={proposal}
          asksForProject={channel.kind === 'channel' && !channel.projectId}
          onOpenTask={nav.openTask}
        />
      ))}
      {hasTranscript && (
        <Button small variant="quiet" flush="start" icon="transcript" onClick={() => onOpenTranscript(callId)}>
          Transcript
        </Button>
      )}
    </section>
  )
}
