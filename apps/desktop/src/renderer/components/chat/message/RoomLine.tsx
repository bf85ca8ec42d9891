import type { Message } from '../../../lib/room/records'
import { Icon } from '../../Icon'
import { RunLink } from '../WorkChips'
import { MessageTime } from './MessageHead'
import type { RowProps } from './row'

/** A line that the room wrote: about a run, or that someone pinned a message. */
export function RoomLine({ message, line, onJump }: RowProps & { line: NonNullable<Message['system']> }) {
  return (
    <p
      className="room-line"
      data-message-id={message.messageId}
      data-tone={line.kind === 'run' ? line.tone : undefined}
    >
      {line.kind === 'run' ? (
        <>
          <Icon name={line.tone === 'warn' ? 'alert' : 'terminal'} />
          <span className="cut" title={line.text}>
            {line.text}
          </span>
          <RunLink runId={line.runId} label="Open run" />
        </>
      ) : (
        <>
          <Icon name="pushpin" />
          <span className="cut">
            <b>{message.author.name}</b> pinned{' '}
            {onJump ? (
              <button type="button" className="link" onClick={() => onJump(line.messageId)}>
                a message
              </button>
            ) : (
              'a message'
            )}
          </span>
        </>
      )}
      <MessageTime at={message.postedAt} />
    </p>
  )
}
