import { onOneLine } from '@varlo/protocol/hiddenCharacters'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { openViewer, type Viewer } from '../runs/viewer'

const MAX_TITLE_LENGTH = 300
const MAX_DESCRIPTION_LENGTH = 50_000

export async function requireTask(ctx: QueryCtx, caller: Doc<'members'>, taskId: Id<'tasks'>): Promise<Doc<'tasks'>> {
  const task = await ctx.db.get(taskId)
  return task && (await seesTask(openViewer(ctx, caller), task)) ? task : refuseNotFound()
}

/** A private task is seen only by the members of its conversation, admins not excepted. */
export async function seesTask(viewer: Viewer, task: Doc<'tasks'>): Promise<boolean> {
  return task.teamId === viewer.member.teamId && (!task.channelId || viewer.canRead(task.channelId))
}

export async function seenTasks(viewer: Viewer, tasks: Doc<'tasks'>[]): Promise<Doc<'tasks'>[]> {
  const isSeen = await Promise.all(tasks.map((task) => seesTask(viewer, task)))
  return tasks.filter((_, index) => isSeen[index])
}

export function requireShared(task: Doc<'tasks'>): void {
  if (task.channelId) refuse('invalid', 'A private task has no project, needs or queue.')
}

export function requireTitle(typed: string): string {
  const title = onOneLine(typed)
  if (!title) refuse('invalid', 'Give the task a title.')
  if (title.length > MAX_TITLE_LENGTH) refuse('invalid', `Use at most ${MAX_TITLE_LENGTH} characters for a title.`)
  return title
}

export function requireDescription(description = ''): string | undefined {
  if (description.length > MAX_DESCRIPTION_LENGTH) {
    refuse('invalid', `Use at most ${MAX_DESCRIPTION_LENGTH} characters for a description.`)
  }
  return description || undefined
}
