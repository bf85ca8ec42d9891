import { api } from '@varlo/backend/api'
import { type CSSProperties, memo } from 'react'
import { colorPair } from '../../../characters/looks'
import { wroteIt } from '../../../lib/chat'
import { speakerOf } from '../../../lib/chat/authorship'
import type { Message, WholeRun } from '../../../lib/room/records'
import { useSoftZozuQuery } from '../../../lib/session'
import { Icon } from '../../Icon'
import { LeftWords } from '../../LeftWords'
import { unsentEditText } from '../unsentEdits'
import { MessageActions } from './MessageActions'
import { MessageContent } from './MessageContent'
import { MessageFace, MessageHead, ThreadLine } from './MessageHead'
import { RepliesButton } from './RepliesButton'
import { RoomLine } from './RoomLine'
import type { RowProps } from './row'
import { useActionsBar } from './useActionsBar'
import '../MessageLine.css'
import './MessageRow.css'

export const MessageRow = memo(function MessageRow(props: RowProps) {
  const row = props.inReplies || props.inPins ? { ...props, onReply: undefined } : props
  const { system, deletedAt, a2a } = row.message
  if (system) return <RoomLine {...row} line={system} />
  if (deletedAt) return <DeletedRow {...row} />
  return a2a ? <AgentRow {...row} runId={a2a.runId} /> : <WrittenRow {...row} />
})

function DeletedRow(row: RowProps) {
  return (
    <article {...rowMarks(row)}>
      <div className="message-column">
        <p className="message-line hush">
          <Icon name="trash" />
          <i>Message deleted</i>
        </p>
        {row.editedAmong && <LeftWords unsent={unsentEditText(row.reader.memberId, row.message.messageId)} />}
        <RepliesButton {...row} />
      </div>
    </article>
  )
}

function AgentRow({ runId, ...row }: RowProps & Pick<WholeRun, 'runId'>) {
  return <WrittenRow {...row} run={useSoftZozuQuery(api.runs.get, { runId }) ?? undefined} />
}

function WrittenRow({ run, ...row }: RowProps & { run?: WholeRun }) {
  const { message, reader, inPins, continued, runLatest, editedAmong } = row
  const bar = useActionsBar()
  const isOwn = wroteIt(message, reader.memberId)
  const isOnRight = isOwn && !inPins
  const tone = toneOf(message)
  return (
    <article
      {...rowMarks(row)}
      style={tone}
      data-tone={tone && ''}
      data-headless={continued || (isOnRight && !message.pinned) || undefined}
      data-continued={continued || undefined}
      data-own={isOwn || undefined}
      data-right={isOnRight || undefined}
      data-for-you={(message.mentionsMe && !isOwn) || undefined}
      data-asking={(runLatest && run?.state === 'waiting') || undefined}
      onPointerMove={bar.wake}
    >
      {!isOnRight && <MessageFace {...row} />}
      <div className="message-column">
        <ThreadLine {...row} />
        {!continued && <MessageHead {...row} isOnRight={isOnRight} />}
        <MessageContent {...row} run={run} onAddReaction={bar.togglePicker} />
        <RepliesButton {...row} />
      </div>
      {!editedAmong && <MessageActions {...row} run={run} bar={bar} />}
    </article>
  )
}

function rowMarks({ message, highlight, threadOpen, inReplies, inPins }: RowProps) {
  return {
    className: 'message',
    'aria-label': speakerOf(message),
    'data-message-id': message.messageId,
    'data-seq': message.seq,
    'data-highlight': highlight || undefined,
    'data-thread-open': threadOpen || undefined,
    'data-in-panel': inReplies || inPins || undefined,
  }
}

function toneOf({ author, asRun }: Message): (CSSProperties & Record<`--${string}`, string>) | undefined {
  if (asRun || author.kind !== 'agent' || !author.character) return undefined
  const { c1, c2 } = colorPair(author.character.color)
  return { '--tone': c1, '--tone-deep': c2 }
}
