import { api } from '@varlo/backend/api'
import { IconButton } from '../../components/IconButton'
import type { AgentThread } from '../../lib/room/records'
import { useAct } from '../../lib/session'
import { unsentReason } from './unsentReason'

type Pending = NonNullable<AgentThread['pendingMessages']>[number]

/** One's own words that the agent hasn't got, whole: they are in no box and in no conversation. */
export function PendingMessages({ messages = [] }: { messages: Pending[] | undefined }) {
  if (messages.length === 0) return null
  return (
    <ul className="thread-pending" aria-label="Your messages that haven't arrived">
      {messages.map((message) => (
        <PendingMessage key={message.messageId} message={message} />
      ))}
    </ul>
  )
}

function PendingMessage({ message: { messageId, text, files = [], status, error } }: { message: Pending }) {
  const dismiss = useAct(api.threads.dismissMessage)
  const words = [text, ...files].filter(Boolean).join('\n')
  if (status === 'queued') {
    return (
      <li data-queued>
        <p>
          <span className="soft">Queued:</span> {words}
        </p>
      </li>
    )
  }
  const reason = unsentReason(error)
  return (
    <li>
      <p role="status">
        <span className="bad">Not sent:</span> {words}
        {reason && <span className="help">{reason}</span>}
      </p>
      <IconButton small icon="close" label="Dismiss" onClick={() => dismiss({ messageId })} />
    </li>
  )
}
