import { isFinished } from '@varlo/protocol/runStates'
import { IconButton } from '../../../components/IconButton'
import { TextArea } from '../../../components/Input'
import { LeftWords } from '../../../components/LeftWords'
import { NOT_FOLLOWED, replyPlaceholder, takesReplyNow } from '../../../components/work/a2a/a2aWords'
import { isEnter, useReplyDraft } from '../../../components/work/a2a/useReplyDraft'
import { typingText } from '../../../lib/chat'
import { unsentWords } from '../../../lib/chat/unsentWords'
import { useNav } from '../../../lib/navigation/nav'
import { fieldOf } from '../../../lib/react/store'
import { useSession } from '../../../lib/session'
import type { AgentRun } from './runGroups'

export function A2AComposer({ run }: { run: AgentRun }) {
  const nav = useNav()
  const { agent, place } = run.a2a
  const isWriting = run.state === 'working'
  return (
    <footer>
      {run.canReply ? <MessageBox run={run} /> : <NoBox run={run} />}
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

function MessageBox({ run: { runId, state, a2a, endedAt } }: { run: AgentRun }) {
  const { box, isBlank, isSending, send } = useReplyDraft(runId)
  const { name } = a2a.agent
  const isOpen = takesReplyNow(a2a)
  const whenShut = endedAt === undefined ? `Sending to ${name}…` : NOT_FOLLOWED
  return (
    <div className="agent-chat-box">
      {/* Read-only rather than disabled: every send shuts it for a moment, which must not take the focus. */}
      <TextArea
        {...box}
        rows={1}
        aria-label={`Message ${name}`}
        placeholder={isOpen ? replyPlaceholder(state, a2a) : whenShut}
        readOnly={!isOpen}
        aria-disabled={!isOpen || undefined}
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

function NoBox({ run }: { run: AgentRun }) {
  return (
    <>
      <LeftWords unsent={fieldOf(unsentWords(useSession().me.memberId, `run ${run.runId}`), 'text')} />
      <p className="help">{whyNoWriting(run)}</p>
    </>
  )
}

function whyNoWriting(run: AgentRun): string {
  if (run.given && isFinished(run)) return `Run ended. Give the task to ${run.a2a.agent.name} again to continue.`
  return "Only whoever is in control, whoever started the run, the task's owner or an admin can write here."
}
