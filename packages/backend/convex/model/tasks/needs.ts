import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { requireShared, requireTask } from './tasks'

const MAX_NEEDS = 100
const MAX_TEAM_NEEDS = 15_000

type Need = Doc<'taskNeeds'>

export function needsOf(ctx: QueryCtx, taskId: Id<'tasks'>): Promise<Need[]> {
  return ctx.db
    .query('taskNeeds')
    .withIndex('by_task', (q) => q.eq('taskId', taskId))
    .take(MAX_NEEDS)
}

/** All of a team's plans in one read, by the task that waits. Without one that is open, a task would seem ready. */
export async function needsInTeam(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Map<Id<'tasks'>, Need[]>> {
  const openFirst = await ctx.db
    .query('taskNeeds')
    .withIndex('by_team_closed', (q) => q.eq('teamId', teamId))
    .take(MAX_TEAM_NEEDS)
  const byTask = new Map<Id<'tasks'>, Need[]>()
  for (const need of openFirst.sort((a, b) => a._creationTime - b._creationTime)) {
    byTask.set(need.taskId, [...(byTask.get(need.taskId) ?? []), need])
  }
  return byTask
}

/** The tasks that these ids name, each once. */
export async function requireNeedable(ctx: QueryCtx, caller: Doc<'members'>, taskIds: Id<'tasks'>[]) {
  requireFewNeeds(new Set(taskIds).size)
  const tasks = await Promise.all([...new Set(taskIds)].map((taskId) => requireTask(ctx, caller, taskId)))
  tasks.forEach(requireShared)
  return tasks
}

export function requireFewNeeds(count: number): void {
  if (count > MAX_NEEDS) refuse('invalid', `A task can wait for at most ${MAX_NEEDS} others.`)
}

export function requireNoCircle<Task>(start: Task, neededBy: (task: Task) => Task[]): void {
  const reached = new Set(neededBy(start))
  for (const task of reached) for (const next of neededBy(task)) reached.add(next)
  if (reached.has(start)) refuse('invalid', "A task can't wait for itself, nor for a task that waits for it.")
}

export async function setNeeds(ctx: MutationCtx, taskId: Id<'tasks'>, needed: Doc<'tasks'>[]): Promise<void> {
  const present = await needsOf(ctx, taskId)
  for (const need of present) {
    if (!needed.some((task) => task._id === need.needsTaskId)) await ctx.db.delete(need._id)
  }
  for (const { _id: needsTaskId, teamId, closedAt } of needed) {
    if (present.some((need) => need.needsTaskId === needsTaskId)) continue
    await ctx.db.insert('taskNeeds', { teamId, taskId, needsTaskId, closed: closedAt !== undefined })
  }
}

/** Gives the tasks that waited for this one. */
export async function closeNeedsFor(ctx: MutationCtx, taskId: Id<'tasks'>): Promise<Id<'tasks'>[]> {
  const needs = await ctx.db
    .query('taskNeeds')
    .withIndex('by_needsTask', (q) => q.eq('needsTaskId', taskId))
    .take(MAX_TEAM_NEEDS)
  for (const need of needs) await ctx.db.patch(need._id, { closed: true })
  return needs.map((need) => need.taskId)
}
