import { api } from '@varlo/backend/api'
import { type KeyboardEvent, type MouseEvent, memo, useEffect, useRef } from 'react'
import { Button } from '../../../components/Button'
import { Tag } from '../../../components/Chip'
import { ConversationFace } from '../../../components/chat/ConversationFace'
import { Markdown } from '../../../components/chat/markdown/Markdown'
import { Icon } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import { LeftWords } from '../../../components/LeftWords'
import { Tip } from '../../../components/Tip'
import { fieldOf } from '../../../lib/react/store'
import type { FileId } from '../../../lib/room/records'
import { useAct, useSession } from '../../../lib/session'
import { ago } from '../../../lib/words/format'
import { CommentBox } from './CommentBox'
import { unsentReply } from './unsentComments'
import type { LeftThread } from './useComments'
import { bringIntoSight, pinLabel } from './viewerPins'

interface CommentCardProps {
  fileId: FileId | undefined
  thread: LeftThread
  /** Its pin's; none for one that is no longer open. */
  n: number | undefined
  now: number
  isSelected: boolean
  isDetached: boolean
  onSelect: (commentId: string | undefined) => void
}

export const CommentCard = memo(function CommentCard({
  fileId,
  thread,
  n,
  now,
  isSelected,
  isDetached,
  onSelect,
}: CommentCardProps) {
  const card = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isSelected) bringIntoSight(card.current, 'nearest')
  }, [isSelected])
  const toggle = () => onSelect(isSelected ? undefined : thread.commentId)

  function click({ target }: MouseEvent) {
    if (!(target instanceof Element && target.closest('a, button, .comment-actions'))) toggle()
  }

  function press(event: KeyboardEvent) {
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    toggle()
  }

  const label = pinLabel(thread.pin)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form
    <div
      ref={card}
      role="group"
      aria-label={n ? `Comment ${n}` : 'Comment'}
      aria-current={isSelected || undefined}
      className="comment-card"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it is chosen like a button, but has buttons inside
      tabIndex={0}
      onClick={click}
      onKeyDown={press}
    >
      <p className="comment-line small hush">
        {n && <b className="comment-number">{n}</b>}
        <span className="grow cut" title={label}>
          {label}
        </span>
        <time>{ago(thread.createdAt, now)}</time>
      </p>
      <Author author={thread.author} />
      {isDetached && <p className="help">Passage no longer in doc.</p>}
      <Markdown source={thread.body} wrapLongWords />
      {thread.replies.map(({ commentId, author, body }) => (
        <div key={commentId} className="comment-reply">
          <Author author={author} />
          <Markdown source={body} wrapLongWords />
        </div>
      ))}
      {thread.resolvedBy && (
        <p className="comment-line small hush">
          <Icon name="tick" size={12} />
          Resolved by {thread.resolvedBy.name}
        </p>
      )}
      {(isSelected || !n) && <Actions fileId={fileId} thread={thread} onLeave={() => onSelect(undefined)} />}
    </div>
  )
})

function Author({ author }: Pick<LeftThread, 'author'>) {
  const { members } = useSession()
  return (
    <div className="comment-line">
      <ConversationFace member={author} members={members} size={18} />
      <b className="cut">{author.name}</b>
      {author.kind === 'agent' && (
        <Tip label="Agents can do at most what the person who added them can.">
          <Tag className="cut">{author.addedBy ? `Agent, added by ${author.addedBy.name}` : 'Agent'}</Tag>
        </Tip>
      )}
    </div>
  )
}

interface ActionsProps extends Pick<CommentCardProps, 'fileId' | 'thread'> {
  onLeave: () => void
}

function Actions({ fileId, thread, onLeave }: ActionsProps) {
  const { commentId, author, resolvedBy, isDeleted } = thread
  const { me, isAdmin } = useSession()
  const reply = useAct(api.comments.reply)
  const resolve = useAct(api.comments.resolve, { success: 'Resolved' })
  const reopen = useAct(api.comments.reopen, { success: 'Reopened' })
  const remove = useAct(api.comments.delete, { success: 'Comment deleted' })
  const unsent = unsentReply(me.memberId, fileId, thread)
  const canDelete = isAdmin || author.memberId === me.memberId || author.addedBy?.memberId === me.memberId

  const leaving = (act: typeof resolve) => () => {
    onLeave()
    return act({ commentId })
  }

  const left = fieldOf(unsent, 'text')
  if (isDeleted) return <LeftWords unsent={left}>This comment was deleted.</LeftWords>
  return (
    <div className="comment-actions">
      {resolvedBy ? (
        <LeftWords unsent={left} />
      ) : (
        <CommentBox
          unsent={unsent}
          label="Reply"
          sendLabel="Reply"
          onSend={async (body, idempotencyKey) => Boolean(await reply({ commentId, body, idempotencyKey }))}
        />
      )}
      <Button small icon={resolvedBy ? undefined : 'tick'} onClick={leaving(resolvedBy ? reopen : resolve)}>
        {resolvedBy ? 'Reopen' : 'Resolve'}
      </Button>
      {canDelete && <IconButton small icon="trash" label="Delete comment" onClick={leaving(remove)} />}
    </div>
  )
}
