import { isFinished } from '@varlo/protocol/runStates'
import { IconButton } from '../../../components/IconButton'
import { TextArea } from '../../../components/Input'
import { LeftWords } from '../../../components/LeftWords'
import { NOT_FOLLOWED, replyPlaceholder, takesReplyNow } from '../../../components/work/a2a/a2aWords'
import { isEnter, useReplyDraft, useReplyWords } from '../../../components/work/a2a/useReplyDraft'
import { typingText } from '../../../lib/chat'
import { useNav } from '../../../lib/navigation/nav'
import { fieldOf } from '../../../lib/react/store'
import type { AgentRun } from './runGroups'

interface A2AComposerProps {
  /** The latest. */
  run: AgentRun
  /** Its first run. The words in the box belong to all of them, as a reply to a finished run begins the next one. */
  conversation: string
}

export function A2AComposer({ run, conversation }: A2AComposerProps) {
  const nav = useNav()
  const { agent, place } = run.a2a
  const isWriting = run.state === 'working'
  return (
    <footer>
      {run.canReply ? <MessageBox {...{ run, conversation }} /> : <NoBox {...{ run, conversation }} />}
      <p className="help">
        <span role="status">
          {isWriting && `${typingText([agent])}…`}
          {!isWriting && place && 'Also posted in the original chat.'}
        </span>{' '}
        {place && (
          <button type="button" className="link" onClick={() => nav.go({ name: 'channel', ...place })}>
            Open in chat
          </button>
        )}
      </p>
    </footer>
  )
}

function MessageBox({ run: { runId, state, a2a, endedAt }, conversation }: A2AComposerProps) {
  const { box, isBlank, isSending, send } = useReplyDraft(runId, conversation)
  const { name } = a2a.agent
  const isOpen = takesReplyNow(a2a)
  const isShut = !isOpen && endedAt !== undefined
  const whenShut = isShut ? NOT_FOLLOWED : `Sending to ${name}…`
  return (
    <div className="agent-chat-box">
      {/* While a message is on its way, people write the next. Read-only rather than disabled, which would take the focus. */}
      <TextArea
        {...box}
        rows={1}
        aria-label={`Message ${name}`}
        placeholder={isOpen ? replyPlaceholder(state, a2a) : whenShut}
        readOnly={isShut}
        aria-disabled={isShut || undefined}
        onKeyDown={(event) => {
          if (!isEnter(event) || event.shiftKey) return
          event.preventDefault()
          if (isOpen) void send()
        }}
      />
      <IconButton icon="arrow-up" label="Send" disabled={!isOpen || isBlank} pending={isSending} onClick={send} />
    </div>
  )
}

function NoBox({ run, conversation }: A2AComposerProps) {
  return (
    <>
      <LeftWords unsent={fieldOf(useReplyWords(conversation), 'text')} />
      <p className="help">{whyNoWriting(run)}</p>
    </>
  )
}

function whyNoWriting(run: AgentRun): string {
  if (run.given && isFinished(run)) return `Run ended. Give the task to ${run.a2a.agent.name} again to continue.`
  return "Only whoever is in control, whoever started the run, the task's owner or an admin can write here."
}
