import { useEffect, useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { Choice } from '../../../components/Choice'
import { Icon } from '../../../components/Icon'
import { isFocusResting, restFocusOn } from '../../../lib/navigation/keepFocus'
import { useNow } from '../../../lib/react/useNow'
import { useSteadyHandler } from '../../../lib/react/useSteady'
import type { CommentPin, CommentThread } from '../../../lib/room/records'
import type { FileKind } from '../fileKinds'
import { CommentBox } from './CommentBox'
import { CommentCard } from './CommentCard'
import type { Comments, LeftThread } from './useComments'
import { pinLabel } from './viewerPins'
import './comments.css'

const WHOLE_FILE: CommentPin = { kind: 'file' }
const AGE_TICK_MS = 30_000

export function CommentRail({ kind, comments }: { kind: FileKind; comments: Comments }) {
  const { threads, left, status, openCount, viewerPins, fileId } = comments
  const numbers = new Map(threads?.map(({ commentId }, index) => [commentId, index + 1]))
  const now = useNow(AGE_TICK_MS)
  const select = useSteadyHandler(comments.select)
  return (
    <aside className="comment-rail" aria-label="Comments">
      <header className="files-head">
        <h2 className="grow cut">Comments</h2>
        <Choice
          aria-label="Which comments"
          value={status}
          onChange={comments.showList}
          options={[
            { value: 'open', label: openCount > 0 ? `Open ${openCount}` : 'Open' },
            { value: 'resolved', label: 'Resolved' },
          ]}
        />
      </header>
      <NewComment kind={kind} comments={comments} />
      <div className="comment-list">
        {threads?.length === 0 && left.length === 0 && (
          <p className="files-note hush">{status === 'open' ? 'No open comments.' : 'Nothing resolved yet.'}</p>
        )}
        {inOrder(threads ?? [], left).map((thread) => (
          <CommentCard
            key={thread.commentId}
            fileId={fileId}
            thread={thread}
            n={numbers.get(thread.commentId)}
            now={now}
            isSelected={thread.commentId === viewerPins.selected}
            isDetached={comments.isDetached(thread.commentId, thread.pin)}
            onSelect={select}
          />
        ))}
      </div>
    </aside>
  )
}

/** Each of those that have gone stays at its place. */
function inOrder(threads: CommentThread[], left: LeftThread[]): LeftThread[] {
  return left.length === 0 ? threads : [...threads, ...left].sort((a, b) => a.createdAt - b.createdAt)
}

function NewComment({ kind: { pinBy, hint }, comments }: { kind: FileKind; comments: Comments }) {
  const [isOnWholeFile, setOnWholeFile] = useState(comments.unsent.read().text !== '')
  const { draft, placing } = comments.viewerPins
  const pin = draft ?? (isOnWholeFile ? WHOLE_FILE : undefined)
  const card = useRef<HTMLDivElement>(null)
  // Else it would stay in the text, where the words would replace the passage that was chosen instead.
  useEffect(() => {
    if (draft) card.current?.querySelector('textarea')?.focus()
  }, [draft])

  function cancel() {
    setOnWholeFile(false)
    comments.cancelPin()
  }

  async function send(onPin: CommentPin, body: string, idempotencyKey: string) {
    const rail = card.current?.closest('aside')
    const isSaved = await comments.comment(onPin, body, idempotencyKey)
    if (!isSaved) return false
    // The button that takes the box's place, or has just taken it, would make a further comment of the next words.
    if (rail && (isFocusResting() || card.current?.contains(document.activeElement))) restFocusOn(rail)
    setOnWholeFile(false)
    return true
  }

  if (pin) {
    return (
      <div ref={card} className="comment-card" data-draft>
        <p className="comment-line small hush">
          <Icon name="pin" size={12} />
          <span className="cut">{pinLabel(pin)}</span>
        </p>
        <CommentBox
          autoFocus
          unsent={comments.unsent}
          label="Write a comment"
          sendLabel="Comment"
          onSend={(body, key) => send(pin, body, key)}
          onCancel={cancel}
        />
      </div>
    )
  }
  if (placing) {
    return (
      <div className="comment-start" key="placing">
        <span className="soft grow">{hint}</span>
        <Button data-focus-heir variant="quiet" onClick={cancel}>
          Cancel
        </Button>
      </div>
    )
  }
  return (
    <div className="comment-start">
      {pinBy === 'click' && (
        <Button icon="pin" onClick={comments.startPin}>
          Pin a comment
        </Button>
      )}
      <Button data-focus-heir onClick={() => setOnWholeFile(true)}>
        On the whole file
      </Button>
      {pinBy === 'select' && <p className="help">{hint}</p>}
    </div>
  )
}
