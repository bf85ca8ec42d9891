/*
 * Brings tasks from the board into the room, each after the prerequisites it still waits for.
 * Board ids of needs are resolved to room ids depth first, importing what is missing on the way;
 * the task is then created and mapped to its twin. The arguments of a create stay in
 * `pendingInboundCreates` until the room has answered, so that a later attempt, or the forwarding
 * pass that meets the task, can finish it.
 */
import { wellFormed } from '@varlo/protocol/wellFormed'
import { createKey } from '../keys'
import { unlessEmpty } from './boardCreates'
import { canonicalNeedsKey } from './needs'
import { type BoardTask, fetchBoardTaskLive } from './probes'
import type { PendingInboundTaskCreate, TaskRun } from './taskRun'
import { extractTaskTitle, formatVarloTaskTextForBoard, upsertBoardStatusFooter } from './taskText'

type Resolved = Pick<PendingInboundTaskCreate, 'varloNeeds' | 'bridgedBoardNeeds'>
type Failure = 'cycle' | 'failed'

/** Makes the room twin of a board task, after those of all that it still waits for. */
export async function importBoardTask(tasks: TaskRun, post: BoardTask, needs: string[]): Promise<void> {
  if (tasks.pendingInboundCreates.has(post.id)) await importResolved(tasks, post)
  else if (!tasks.memory.seenBoardTaskIds.has(post.id)) {
    const resolved = await resolveOwnNeeds(tasks, post, needs)
    if (resolved) await importResolved(tasks, resolved.post, resolved)
  }
}

/** Nothing when the needs can't be had. Those of an event may be outdated, so a cycle is tried again with the live ones. */
export async function resolveOwnNeeds(tasks: TaskRun, post: BoardTask, needs: string[]) {
  // The chain begins with the task itself, so a need that leads back to it is noticed.
  const first = await resolveBoardNeedsToVarlo(tasks, needs, [post.id])
  if (first !== 'cycle') return first === 'failed' ? undefined : { ...first, post }
  const live = await fetchBoardTaskLive(tasks, post.id)
  if (!live) return undefined
  const second = await resolveBoardNeedsToVarlo(tasks, live.task?.needs ?? [], [post.id])
  if (second === 'cycle') {
    tasks.run.report(new Error(`Vercel Board task dependency cycle detected involving #${post.id}`))
  }
  return typeof second === 'string' ? undefined : { ...second, post: live }
}

export function registerInboundBoardTask(tasks: TaskRun, create: PendingInboundTaskCreate, varloTaskId: string): void {
  const { link, title, state } = create
  const { boardTaskId } = link
  tasks.pendingInboundCreates.delete(boardTaskId)
  const needsKey = canonicalNeedsKey(create.bridgedBoardNeeds)
  // These keys describe the task as it was created, so forwarding doesn't take the board's own
  // text and needs for changes made in the room.
  const textKey = formatVarloTaskTextForBoard(create, link)
  const mapping = tasks.memory.map({ boardTaskId, varloTaskId, title, needsKey, textKey }, state)
  tasks.emit('board_to_zozu', 'created', mapping, { state, needs: unlessEmpty(create.varloNeeds) })
}

/** `visiting` holds the tasks whose imports wait for this one. Completed prerequisites never become needs. */
async function resolveBoardNeedsToVarlo(
  tasks: TaskRun,
  needs: string[],
  visiting: string[],
): Promise<Resolved | Failure> {
  const { byBoardId, completedBoardTaskIds } = tasks.memory
  const resolved: Resolved = { varloNeeds: [], bridgedBoardNeeds: [] }
  for (const id of new Set(needs.filter(Boolean))) {
    if (!byBoardId.has(id) && !completedBoardTaskIds.has(id)) {
      // If a needs b and b needs a, the chain grows from [a] to [a, b], and finding a in it ends
      // the recursion with 'cycle'.
      const failure = visiting.includes(id) ? 'cycle' : await importPrerequisite(tasks, id, visiting)
      if (failure) return failure
    }
    // Checked again, because the import above may have just found the task completed; such a task
    // may have no twin.
    if (completedBoardTaskIds.has(id)) continue
    const twin = byBoardId.get(id)
    if (!twin) return 'failed'
    resolved.varloNeeds.push(twin.varloTaskId)
    resolved.bridgedBoardNeeds.push(id)
  }
  return resolved
}

async function importPrerequisite(tasks: TaskRun, id: string, visiting: string[]): Promise<Failure | undefined> {
  const post = await fetchBoardTaskLive(tasks, id)
  if (!post) return 'failed'
  const isCompleted = post.task?.state === 'completed'
  if (isCompleted) tasks.memory.completedBoardTaskIds.add(id)
  // A pending create is finished even for a completed task, since the room may already hold it;
  // otherwise a completed one is not imported.
  if (tasks.pendingInboundCreates.has(id)) await importResolved(tasks, post)
  else if (!isCompleted && !tasks.memory.seenBoardTaskIds.has(id)) {
    const resolved = await resolveBoardNeedsToVarlo(tasks, post.task?.needs ?? [], [...visiting, id])
    if (typeof resolved === 'string') return resolved
    await importResolved(tasks, post, resolved)
  }
  return undefined
}

/** Without `needs` it finishes the create that an earlier attempt left pending. */
async function importResolved(tasks: TaskRun, post: BoardTask, needs?: Resolved): Promise<void> {
  const { board, room, options } = tasks.run
  // Stored before the call: if that throws, the next attempt finds the same arguments here,
  // whatever the post says by then.
  if (needs) tasks.pendingInboundCreates.set(post.id, createFor(tasks, post, needs))
  const create = tasks.pendingInboundCreates.get(post.id)
  if (!create) return
  const varloTaskId = await tasks.unlessRefused(() =>
    room.create('tasks.create', {
      title: create.title,
      description: create.description,
      projectId: options.projectId,
      needs: unlessEmpty(create.varloNeeds),
      idempotencyKey: createKey('boardtask', board.base, create.link.channel, options.projectId ?? '', post.id),
    }),
  )
  // Refused for good, the create is no longer pending, but the task is not marked as seen here
  // either, so it can be tried afresh.
  if (!varloTaskId) return void tasks.pendingInboundCreates.delete(post.id)
  // A retry may find a newer state than the description was made with, say 'ready' after
  // 'waiting'; the footer is then rewritten before the task is registered.
  const state = post.task?.state ?? create.state
  if (state !== create.state) await tasks.unlessRefused(() => tasks.writeStatus(varloTaskId, create.link, state))
  registerInboundBoardTask(tasks, { ...create, state }, varloTaskId)
}

function createFor(tasks: TaskRun, post: BoardTask, { varloNeeds, bridgedBoardNeeds }: Resolved) {
  const text = wellFormed(post.text ?? '')
  const link = tasks.linkTo(post.id, post.channel)
  // Without a state from the board, one unfinished need is enough for 'waiting', and none gives
  // 'ready'.
  const state = post.task?.state ?? (varloNeeds.length > 0 ? 'waiting' : 'ready')
  const description = upsertBoardStatusFooter(text, link, state)
  return { link, state, title: extractTaskTitle(text, post.id), description, varloNeeds, bridgedBoardNeeds }
}
