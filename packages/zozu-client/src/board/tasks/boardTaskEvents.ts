import { actorOfChange, type BoardEvent, editedText, mayBeSameActor } from '../sides/boardRecords'
import { reconcilePendingCreates, unlessEmpty } from './boardCreates'
import { reconcileDependentsForReopenedBoardTask, releaseZozuDependents } from './dependents'
import { enqueueTasksSnapshot } from './forwarding'
import { importBoardTask, resolveOwnNeeds } from './importing'
import { canonicalNeedsKey } from './needs'
import { fetchBoardTaskLive, probePostedBoardTask } from './probes'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'
import {
  extractTaskTitle,
  formatBoardStateLine,
  formatReplacedTextNote,
  formatVarloTaskTextForBoard,
  hasGoneRound,
  replaceBoardTaskBodyPreservingFooter,
} from './taskText'
import { replyOnce } from './zozuTaskChanges'

const TASK_STATE_EVENTS = new Set([
  'task.ready',
  'task.claimed',
  'task.released',
  'task.expired',
  'task.completed',
  'task.failed',
  'task.blocked',
  'task.unblocked',
  'task.canceled',
  'task.reopened',
])

/** Answers whether the event was about a task. When it throws, the same event comes again. */
export async function handleBoardEvent(tasks: TaskRun, event: BoardEvent): Promise<boolean> {
  const isEdit = event.type === 'message.edited'
  if (!isEdit && !event.type.startsWith('task.')) return false
  return tasks.turns.run(async () => {
    // Else the report of a create whose answer was lost would pass for somebody's new task.
    await reconcilePendingCreates(tasks)
    const boardTaskId = event.message?.id ?? event.payload?.id ?? ''
    const mapping = tasks.memory.byBoardId.get(boardTaskId)
    if (mapping) await tasks.unlessRefused(() => changeTwin(tasks, mapping, event))
    else if (boardTaskId) await noteStranger(tasks, boardTaskId, event)
    return mapping !== undefined || !isEdit
  })
}

async function changeTwin(tasks: TaskRun, mapping: Mapping, event: BoardEvent): Promise<void> {
  if (event.type === 'message.edited') return mirrorText(tasks, mapping, event)
  if (event.type === 'task.needs_changed') return mirrorNeeds(tasks, mapping, needsIn(event))
  if (TASK_STATE_EVENTS.has(event.type) && !isOwnOrLate(tasks, mapping, event))
    return mirrorState(tasks, mapping, event)
}

/** A board task without a twin gets one when it is new, or comes to wait for a mirrored task. */
async function noteStranger(tasks: TaskRun, id: string, event: BoardEvent): Promise<void> {
  const { completedBoardTaskIds, byBoardId } = tasks.memory
  if (event.type === 'task.created') {
    if (hasGoneRound(event.message?.text)) return tasks.memory.see(id)
    return importBoardTask(tasks, { ...event.message, id }, needsIn(event))
  }
  if (event.type === 'task.needs_changed' && needsIn(event).some((need) => byBoardId.has(need))) {
    const live = await fetchBoardTaskLive(tasks, id)
    if (live && live.task?.state !== 'completed') await importBoardTask(tasks, live, live.task?.needs ?? [])
  }
  if (event.type === 'task.completed') completedBoardTaskIds.add(id)
  else if (TASK_STATE_EVENTS.has(event.type) && !showsCompleted(event)) completedBoardTaskIds.delete(id)
}

async function mirrorText(tasks: TaskRun, mapping: Mapping, event: BoardEvent): Promise<void> {
  const { run, memory } = tasks
  const text = editedText(event)
  if (text === undefined) return
  const key = `${mapping.boardTaskId}|${text}`
  const title = extractTaskTitle(text, mapping.boardTaskId)
  const isOwn =
    mayBeSameActor(run.memory.bridgeBoardActor, actorOfChange(event)) && memory.consumePendingSelfTaskEdit(key)
  if (isOwn) {
    const isNews = memory.ambiguousSelfTaskEdits.delete(key)
    if (mapping.textKey === text) return
    if (isNews) {
      Object.assign(mapping, { title, textKey: text })
      return tasks.emit('zozu_to_board', 'edited', mapping)
    }
    if (memory.awaitsSelfTaskEdit(mapping.boardTaskId)) return
    // An edit on the board crossed this one and went into the room, but on the board this one came last.
  }
  const task = await run.room.task(mapping.varloTaskId)
  const link = tasks.linkTo(mapping.boardTaskId)
  const state = event.message?.task?.state ?? 'open'
  const description = replaceBoardTaskBodyPreservingFooter(task.description, text, link, state)
  const isChanged = title !== task.title || description !== task.description
  const textKey = formatVarloTaskTextForBoard({ title, description }, link)
  if (isChanged) {
    const roomText = formatVarloTaskTextForBoard(task, link)
    // The board doesn't say when an edit was made. What people have changed in the room since then goes there next, unless
    // the task is the board's own: there the bridge may not edit it. The text that gives way is kept in the task's thread.
    if (mapping.textKey !== undefined && ![mapping.textKey, mapping.inboundText, textKey].includes(roomText)) {
      if (isOwn) return
      const isFromRoom = await probePostedBoardTask(tasks, task.taskId)
      await replyOnce(tasks, mapping, formatReplacedTextNote(isFromRoom ? { board: text } : { room: roomText }), event)
      if (isFromRoom) return
      // Somebody may have written there again meanwhile.
      mapping.textKey = roomText
      return mirrorText(tasks, mapping, event)
    }
    mapping.inboundText = textKey
    run.save()
    await run.stateWriter.flush()
    await tasks.update(task.taskId, { title, description })
  }
  Object.assign(mapping, { title, textKey })
  if (isChanged) tasks.emit('board_to_zozu', 'edited', mapping)
}

async function mirrorNeeds(tasks: TaskRun, mapping: Mapping, needs: string[]): Promise<void> {
  const resolved = await resolveOwnNeeds(tasks, { id: mapping.boardTaskId }, needs)
  if (!resolved) return
  const needsKey = canonicalNeedsKey(resolved.bridgedBoardNeeds)
  if (needsKey === mapping.needsKey && !mapping.needsReconcile) return
  await tasks.update(mapping.varloTaskId, { needs: unlessEmpty(resolved.varloNeeds) ?? null })
  Object.assign(mapping, { needsKey, needsReconcile: undefined })
  tasks.emit('board_to_zozu', 'needs_changed', mapping, { needs: resolved.varloNeeds })
}

/** The steps of the bridge's own claim are no news to the room, and nor is a claim on what is finished by now. */
function isOwnOrLate(tasks: TaskRun, mapping: Mapping, event: BoardEvent): boolean {
  const { memory } = tasks
  const id = mapping.boardTaskId
  const isOwn = (remove: boolean) => memory.consumeSelfClaimEpoch(id, event.payload?.epoch, { remove })
  if (event.type === 'task.claimed')
    return isOwn(false) || memory.completedBoardTaskIds.has(id) || showsCompleted(event)
  if (event.type === 'task.released') return isOwn(true)
  if (event.type !== 'task.completed' || !isOwn(true)) return false
  memory.noteCompleted(id)
  if (mapping.closed) return true
  // The completion's answer was lost. A closed task lies in this column, so that no move is left to report.
  Object.assign(mapping, { closed: true, column: 'done' })
  tasks.emit('zozu_to_board', 'state_changed', mapping, { state: 'completed' })
  return true
}

async function mirrorState(tasks: TaskRun, mapping: Mapping, event: BoardEvent): Promise<void> {
  const { boardTaskId, varloTaskId } = mapping
  const state = event.message?.task?.state ?? event.type.slice('task.'.length)
  const completes = event.type === 'task.completed' || state === 'completed'
  if (completes) tasks.memory.noteCompleted(boardTaskId)
  else tasks.memory.completedBoardTaskIds.delete(boardTaskId)
  const { title } = await tasks.writeStatus(varloTaskId, tasks.linkTo(boardTaskId), formatBoardStateLine(event, state))
  tasks.emit('board_to_zozu', 'state_changed', { ...mapping, title }, { state })
  if (completes) return releaseZozuDependents(tasks, mapping)
  if (event.type !== 'task.reopened') return
  await reconcileDependentsForReopenedBoardTask(tasks, mapping)
  // Room tasks that kept waiting for it now have one more need than the board knows.
  if (tasks.isLive) enqueueTasksSnapshot(tasks)
}

function needsIn({ payload, message }: BoardEvent): string[] {
  return payload?.needs ?? message?.task?.needs ?? []
}

function showsCompleted({ message }: BoardEvent): boolean {
  return message?.task?.state === 'completed'
}
