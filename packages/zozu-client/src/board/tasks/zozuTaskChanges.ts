import { type BoardAnswer, segment } from '../sides/board'
import { type BoardEvent, parentOf } from '../sides/boardRecords'
import type { TaskCard } from '../sides/room'
import { completeBoardTaskOnZozuClose } from './completing'
import { canonicalNeedsKey, isOpen } from './needs'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'
import { formatZozuTaskEditFallbackNote } from './taskText'

// A change that the board refuses for good is reported and counts as synced, so that it isn't sent again and again.

export async function sendText(tasks: TaskRun, mapping: Mapping, task: TaskCard, textKey: string): Promise<void> {
  const answer = await edit(tasks, mapping.boardTaskId, textKey)
  const note = formatZozuTaskEditFallbackNote(task, tasks.linkTo(mapping.boardTaskId))
  const isDone =
    answer.status === 403
      ? await reply(tasks, mapping, note, 'task edit note')
      : isAccepted(tasks, answer, `POST /messages/${mapping.boardTaskId}/edit (task edit)`)
  mapping.textKey = textKey
  if (!isDone) return
  mapping.title = task.title
  tasks.emit('zozu_to_board', 'edited', mapping)
}

export async function sendNeeds(tasks: TaskRun, mapping: Mapping, task: TaskCard): Promise<void> {
  const needs = tasks.memory.mapVarloNeedsToBoard(task)
  const answer = await tasks.run.board.post(`/tasks/${segment(mapping.boardTaskId)}/needs`, { needs })
  const isDone = isAccepted(tasks, answer, `POST /tasks/${mapping.boardTaskId}/needs`)
  mapping.needsKey = canonicalNeedsKey(needs)
  if (isDone) tasks.emit('zozu_to_board', 'needs_changed', mapping, { needs })
}

export function isNewlyClosed({ memory }: TaskRun, mapping: Mapping, task: TaskCard): boolean {
  return !isOpen(task) && !mapping.closed && !memory.completedBoardTaskIds.has(mapping.boardTaskId)
}

/** A close completes the board task where that can be done. Any other move is a reply in its thread. */
export async function sendStatus(tasks: TaskRun, mapping: Mapping, task: TaskCard): Promise<void> {
  const isCompleted = isNewlyClosed(tasks, mapping, task) && (await completeBoardTaskOnZozuClose(tasks, mapping))
  if (isCompleted) tasks.memory.noteCompleted(mapping.boardTaskId)
  const state = isOpen(task) ? task.column : 'closed'
  const isDone = isCompleted || (await reply(tasks, mapping, `Varlo Roda task status: **${state}**`, 'task status'))
  mapping.column = task.column
  mapping.closed = !isOpen(task)
  if (isDone) tasks.emit('zozu_to_board', 'state_changed', mapping, { state: isCompleted ? 'completed' : state })
}

/** The edit is on disk before it is sent: after a crash, its echo would undo whatever the room has done since. */
async function edit({ run, memory }: TaskRun, boardTaskId: string, text: string): Promise<BoardAnswer> {
  const key = `${boardTaskId}|${text}`
  memory.addPendingSelfTaskEdit(key)
  try {
    await run.stateWriter.flush()
  } catch (error) {
    memory.consumePendingSelfTaskEdit(key)
    throw error
  }
  memory.ambiguousSelfTaskEdits.add(key)
  const answer = await run.board.post(`/messages/${segment(boardTaskId)}/edit`, { text })
  if (answer.isUncertain) return answer
  memory.ambiguousSelfTaskEdits.delete(key)
  if (!answer.isOk) memory.consumePendingSelfTaskEdit(key)
  return answer
}

/** For an event that may come again: what an earlier attempt has posted since then isn't posted a second time. */
export async function replyOnce(tasks: TaskRun, mapping: Mapping, text: string, { cursor }: BoardEvent): Promise<void> {
  const { board, memory } = tasks.run
  let after = cursor ?? memory.boardCursor
  for (const reached = new Set<string>(); !reached.has(after); ) {
    reached.add(after)
    const page = await board.eventsAfter(after, '/events reconcile')
    const posted = page.events.find(
      ({ message }) => message?.text === text && parentOf(message) === mapping.boardTaskId,
    )
    if (posted?.message?.id) return void memory.seenBoardIds.add(posted.message.id)
    after = page.cursor ?? after
  }
  await reply(tasks, mapping, text, 'replaced text')
}

function reply(tasks: TaskRun, { boardTaskId }: Mapping, text: string, purpose: string): Promise<boolean> {
  const { run } = tasks
  return run.inFlightZozuToBoard.hold(async () => {
    const answer = await run.board.post('/messages', { re: boardTaskId, text })
    if (!isAccepted(tasks, answer, `POST /messages (${purpose})`)) return false
    const body = answer.body()
    const replyId = body.message?.id ?? body.id
    if (replyId) run.memory.seenBoardIds.add(replyId)
    return true
  })
}

/** A failure that may pass is thrown. */
function isAccepted({ run }: TaskRun, answer: BoardAnswer, request: string): boolean {
  if (answer.isOk) return true
  if (!answer.isPermanent) throw answer.failure(request)
  run.report(answer.failure(request))
  run.save()
  return false
}
