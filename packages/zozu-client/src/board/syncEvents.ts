/**
 * Describes a change to a message or a task that was carried between the board and the room, and
 * formats it as readable text. Both kinds of event name the item by its ids on both sides, and the
 * direction tells where the change came from.
 */
export type Direction = 'board_to_zozu' | 'zozu_to_board'

export interface SyncEvent {
  direction: Direction
  action: 'posted' | 'edited' | 'deleted' | 'reaction_added' | 'reaction_removed'
  boardMessageId: string
  varloMessageId: string
  boardParentId?: string
  varloParentId?: string
  author: string
  /** As its author wrote it; empty for deletions and reactions. */
  text: string
  attachmentCount?: number
  emoji?: string
  at: string
}

export interface TaskSyncEvent {
  direction: Direction
  action: 'created' | 'edited' | 'needs_changed' | 'state_changed'
  boardTaskId: string
  varloTaskId: string
  title: string
  /** By their ids on the side that was changed. */
  needs?: string[]
  state?: string
  at: string
}

export function syncLine({ direction, author, text }: SyncEvent): string {
  return `[${arrow(direction)}] ${author}: ${text}`
}

/**
 * A missing or empty state leaves out the parentheses; the state "ready" adds " (ready)" after the
 * title.
 */
export function taskSyncLine({ direction, action, title, state }: TaskSyncEvent): string {
  return `[${arrow(direction)} task:${action}] ${title}${state ? ` (${state})` : ''}`
}

function arrow(direction: Direction): string {
  return direction === 'board_to_zozu' ? 'Board → Roda' : 'Roda → Board'
}
