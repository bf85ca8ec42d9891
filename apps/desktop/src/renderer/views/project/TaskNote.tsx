/*
 * Draws the line that taskNote picks for a card, or nothing when it picks none. A working run gets
 * a running clock and its machine; the other notes are plain text with an optional icon.
 */
import { Icon } from '../../components/Icon'
import { OnMachine } from '../../components/work/OnMachine'
import { useNow } from '../../lib/react/useNow'
import { runClock } from '../../lib/states'
import { type NotedTask, taskNote } from './cardRules'

export function TaskNote({ task, me }: { task: NotedTask; me: string }) {
  const note = taskNote(task, me)
  if (!note) return null
  if ('working' in note) {
    return (
      <span className="board-note">
        <span className="cut">
          Working <RunClock since={note.working.startedAt} />
          <OnMachine machine={note.working.machine} />
        </span>
      </span>
    )
  }
  return (
    <span className="board-note" data-for-you={note.isForYou || undefined}>
      {note.icon && <Icon name={note.icon} />}
      <span className="cut">{note.text}</span>
    </span>
  )
}

/**
 * Kept apart so that useNow redraws this span and not the whole note.
 */
function RunClock({ since }: { since: number }) {
  return <span className="digits">{runClock(since, useNow())}</span>
}
