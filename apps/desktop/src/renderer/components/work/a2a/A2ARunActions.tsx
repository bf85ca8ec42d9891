import type { Id } from '@varlo/backend/dataModel'
import { useIsShown } from '../../../lib/react/isShown'
import type { A2aRunRecord, WholeRun } from '../../../lib/room/records'
import { Button } from '../../Button'
import { TextArea } from '../../Input'
import { NOT_FOLLOWED, replyPlaceholder, takesReplyNow } from './a2aWords'
import { FollowingButtons } from './FollowingButtons'
import { isEnter, useReplyDraft } from './useReplyDraft'
import './a2a.css'

interface A2ARunActionsProps {
  run: WholeRun
  /** A reply may start the conversation's next run. */
  onOpenRun?: (runId: Id<'runs'>) => void
  onOpenPlace?: (place: NonNullable<A2aRunRecord['place']>) => void
}

export function A2ARunActions({ run, ...ways }: A2ARunActionsProps) {
  if (!run.a2a || run.private) return null
  return <Actions key={run.runId} run={run} a2a={run.a2a} {...ways} />
}

function Actions({ run, a2a, onOpenRun, onOpenPlace }: A2ARunActionsProps & { a2a: A2aRunRecord }) {
  const { runId, state } = run
  const { agent, place, replies, following } = a2a
  const isShown = useIsShown()
  const draft = useReplyDraft(runId)
  // Also while a message is on its way: people write the next.
  const hasBox = run.canReply && replies !== 'none'
  const canReply = hasBox && takesReplyNow(a2a)
  const openInChat = place && onOpenPlace && <Button onClick={() => onOpenPlace(place)}>Open in chat</Button>
  const mayLeave = following && (run.canReply || run.mayStop)
  if (!hasBox && !openInChat && !mayLeave) return following ? null : <p className="help">{NOT_FOLLOWED}</p>

  async function send() {
    if (!canReply) return
    const taker = await draft.send()
    if (taker && taker !== runId && isShown.current) onOpenRun?.(taker)
  }

  return (
    <div className="a2a-run">
      {hasBox && (
        <TextArea
          {...draft.box}
          // Only in the run's own drawer, where the next words are for its agent.
          data-focus-heir={Boolean(onOpenRun) || undefined}
          rows={2}
          aria-label={`Reply to ${agent.name}`}
          placeholder={replyPlaceholder(state, a2a)}
          onKeyDown={(event) => {
            if (!isEnter(event) || !(event.ctrlKey || event.metaKey)) return
            event.preventDefault()
            if (!event.repeat) void send()
          }}
        />
      )}
      {canReply && replies === 'conversation' && (
        <p className="help">
          {place
            ? `Posted in the chat this run came from. ${agent.name} answers there with what was said before.`
            : `${agent.name} gets it as a new run, with what was said before.`}
        </p>
      )}
      <div className="a2a-buttons">
        {hasBox && (
          <Button variant="primary" disabled={!canReply || draft.isBlank} pending={draft.isSending} onClick={send}>
            Send reply
          </Button>
        )}
        {openInChat}
        <span className="grow" />
        <FollowingButtons run={run} a2a={a2a} />
      </div>
    </div>
  )
}
