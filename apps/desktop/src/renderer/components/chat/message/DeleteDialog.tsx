import { wroteIt } from '../../../lib/chat'
import { speakerOf } from '../../../lib/chat/authorship'
import type { Message } from '../../../lib/room/records'
import { counted } from '../../../lib/words/format'
import { ConfirmDialog } from '../../ConfirmDialog'
import { Bubble } from './Bubble'
import { MessageTime } from './MessageHead'
import type { RowProps } from './row'

interface DeleteDialogProps extends RowProps {
  onConfirm: () => void
  onClose: () => void
}

export function DeleteDialog({ message, names, reader, onConfirm, onClose }: DeleteDialogProps) {
  const { author, postedAt, format, body, attachments } = message
  return (
    <ConfirmDialog title="Delete this message?" confirmLabel="Delete" danger {...{ onConfirm, onClose }}>
      <div className="message-column message-preview">
        <header className="message-head">
          <b className="cut">{author.name}</b>
          <MessageTime at={postedAt} />
        </header>
        {format === 'markdown' && body.trim() !== '' ? (
          <Bubble message={message} names={names} me={reader.memberId} />
        ) : (
          <p className="hush">{format === 'html' ? 'An HTML page' : counted(attachments.length, 'attachment')}</p>
        )}
      </div>
      <p className="hush">
        {whatGoes(message)}
        {!wroteIt(message, reader.memberId) && ` Written by ${speakerOf(message)}.`}
      </p>
    </ConfirmDialog>
  )
}

function whatGoes({ replyCount, attachments }: Message): string {
  if (replyCount > 0) {
    return 'Removed for everyone, with its attachments. It has replies, so a "Message deleted" line stays in its place.'
  }
  return attachments.length > 0 ? 'Removed for everyone, including attachments.' : 'Removed for everyone.'
}
