import { api } from '@varlo/backend/api'
import { VellMascot } from '../../../characters/VellMascot'
import { Button } from '../../../components/Button'
import { Attachments } from '../../../components/chat/attachments/Attachments'
import { ConversationFace } from '../../../components/chat/ConversationFace'
import { useMemberNames } from '../../../components/chat/useMemberNames'
import { MessageBody } from '../../../components/MessageBody'
import type { Message, Vell } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { FailedSend, SendStatus, StatusLine } from './SendStatus'
import { StartedRun } from './StartedRun'
import { workRuns } from './vellRules'
import '../../../components/chat/message/Bubble.css'

const FACE_SIZE = 28

interface VellMessageProps {
  message: Message
  vell: Vell
  isOwn: boolean
  isUnanswered: boolean
  /** The member's words before it, when no other reply stands between. */
  answers: string | undefined
  onMakeTask: (text: string) => void
}

export function VellMessage({ message, vell, isOwn, isUnanswered, answers, onMakeTask }: VellMessageProps) {
  const mentions = useMemberNames(message.body)
  const { system, deletedAt, author, body, format } = message
  if (deletedAt || (system && system.kind !== 'run')) return null
  if (system) {
    return (
      <li className="vell-note">
        <StatusLine icon={system.tone === 'warn' ? 'alert' : undefined}>{system.text}</StatusLine>
      </li>
    )
  }

  const name = author?.name ?? vell.name
  const runIds = workRuns(message)
  const Status = isUnanswered ? SendStatus : FailedSend
  return (
    <li className="vell-message" aria-label={name} data-own={isOwn || undefined}>
      {body.trim() !== '' && (
        <>
          {!isOwn && (
            <span className="vell-face">
              {author ? (
                <ConversationFace member={author} size={FACE_SIZE} />
              ) : (
                <VellMascot size={FACE_SIZE} label={name} />
              )}
            </span>
          )}
          <div className="bubble" data-page={format === 'html' || undefined}>
            <MessageBody format={format} body={body} mentions={mentions} title={`${name}'s message`} />
          </div>
        </>
      )}
      {message.attachments.length > 0 && <VellFiles message={message} name={name} />}
      {isOwn && <Status message={message} vell={vell} />}
      {runIds.map((runId) => (
        <StartedRun key={runId} runId={runId} />
      ))}
      {!isOwn && runIds.length === 0 && answers && (
        <Button small variant="quiet" icon="plus" onClick={() => onMakeTask(answers)}>
          Make it a task
        </Button>
      )}
    </li>
  )
}

function VellFiles({ message: { messageId, attachments, postedAt }, name }: { message: Message; name: string }) {
  const askForLink = useAct(api.messages.attachmentLink)
  return (
    <Attachments
      attachments={attachments}
      from={{ name, at: postedAt }}
      link={(attachmentIndex, download) => askForLink({ messageId, attachmentIndex, download })}
    />
  )
}
