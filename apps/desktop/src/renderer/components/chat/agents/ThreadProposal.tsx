import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useNow } from '../../../lib/react/useNow'
import type { ThreadProposal as Proposal } from '../../../lib/room/records'
import { useActOnce } from '../../../lib/session'
import { Button } from '../../Button'
import { Icon } from '../../Icon'
import '../MessageLine.css'

interface ThreadProposalProps {
  messageId: Id<'messages'>
  agent: string
  proposal: Proposal
  onOpenThread?: (messageId: Id<'messages'>) => void
}

export function ThreadProposal(props: ThreadProposalProps) {
  const { agent, proposal, onOpenThread } = props
  if (proposal.status === 'pending') return <OpenProposal {...props} />
  const isAccepted = proposal.status === 'accepted'
  return (
    <p className="message-line hush">
      {isAccepted && <Icon name="reply" />}
      {outcome(proposal, agent)}
      {isAccepted && onOpenThread && (
        <button type="button" className="link" onClick={() => onOpenThread(proposal.triggerMessageId)}>
          Open thread
        </button>
      )}
    </p>
  )
}

function OpenProposal({ messageId, agent, proposal }: ThreadProposalProps) {
  const [answer, isSending] = useActOnce(api.messages.answerProposal)
  const now = useNow()
  return (
    <fieldset className="message-line" aria-label={`${agent} asks to open a thread`}>
      {proposal.canDecide && (
        <>
          <Button
            variant="primary"
            small
            forGood
            disabled={isSending}
            onClick={() => answer({ messageId, open: true })}
          >
            Yes
          </Button>
          <Button small forGood disabled={isSending} onClick={() => answer({ messageId, open: false })}>
            No
          </Button>
        </>
      )}
      <span className="hush" aria-live="off">
        {countdown(proposal, now)}
      </span>
    </fieldset>
  )
}

function countdown({ title, expiresAt }: Proposal, now: number): string {
  const seconds = Math.ceil((expiresAt - now) / 1000)
  return seconds > 0 ? `Opens a thread${title ? ` for “${title}”` : ''} in ${seconds}s.` : 'Opening thread…'
}

function outcome({ status, decidedBy, reason }: Proposal, agent: string): string {
  if (status === 'canceled') return reason ?? 'No thread opened.'
  if (status !== 'accepted')
    return `${decidedBy ? `${decidedBy.name} said no` : 'Answered no'}, so ${agent} answers here.`
  return decidedBy ? `${decidedBy.name} opened a thread.` : 'Nobody answered within 30 seconds, so the thread opened.'
}
