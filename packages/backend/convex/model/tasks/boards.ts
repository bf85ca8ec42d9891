import type { IndexRange, PaginationOptions, PaginationResult } from 'convex/server'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { requireProject } from '../projects/projects'
import type { Viewer } from '../runs/viewer'
import { needsInTeam } from './needs'
import { type TaskCard, type TaskRow, taskCard, taskRow } from './showTask'
import { seenTasks, seesTask } from './tasks'

// Together they stay below the 8,192 elements that a list in an answer may have.
const MAX_OPEN_TASKS = 6_000
const MAX_CLOSED_TASKS = 2_000
const MAX_CHOICES = 200
// Tasks that are private to others may stand in front of the first that the viewer sees.
const MAX_PRESENCE_READ = 1000

type Task = Doc<'tasks'>

interface BoardChoice {
  projectId?: Id<'projects'>
  mine?: boolean
}

interface ByClosing {
  eq(field: 'closedAt', value: undefined): IndexRange
  gt(field: 'closedAt', value: number): IndexRange
}

/** Oldest first; without a project, the whole team's. */
export async function boardTasks(ctx: QueryCtx, viewer: Viewer, choice: BoardChoice & { includeClosed?: boolean }) {
  const { teamId } = viewer.member
  if (choice.projectId) await requireProject(ctx, viewer.member, choice.projectId)
  const newest = (isClosed: boolean) =>
    choice.projectId
      ? tasksOfProject(ctx, teamId, choice.projectId, isClosed)
      : ctx.db
          .query('tasks')
          .withIndex('by_team_closed_created', (q) => closedOrOpen(q.eq('teamId', teamId), isClosed))
          .order('desc')
  const open = await newest(false).take(MAX_OPEN_TASKS)
  const closed = choice.includeClosed ? await newest(true).take(MAX_CLOSED_TASKS) : []
  const tasks = await chosenTasks(viewer, [...open, ...closed], choice)
  return tasks.sort((a, b) => a._creationTime - b._creationTime)
}

export async function boardCards(ctx: QueryCtx, viewer: Viewer, tasks: Task[]): Promise<TaskCard[]> {
  const needs = await needsInTeam(ctx, viewer.member.teamId)
  return Promise.all(tasks.map((task) => taskCard(viewer, task, needs.get(task._id) ?? [])))
}

/** The cursor is the last task's time of making, so that closing tasks between two pages skips none. */
export async function cardPage(ctx: QueryCtx, viewer: Viewer, choice: BoardChoice, cursor: string, limit: number) {
  const after = Number(cursor)
  if (Number.isNaN(after)) refuse('invalid', 'Pass cursor as the continueCursor of the page before.')
  const rest = (await boardTasks(ctx, viewer, choice)).filter((task) => task._creationTime > after)
  const page = rest.slice(0, limit)
  const continueCursor = String(page.at(-1)?._creationTime ?? after)
  return { page: await boardCards(ctx, viewer, page), isDone: rest.length <= limit, continueCursor }
}

/** Without a project, the tasks that have none. */
export async function rowPage(
  ctx: QueryCtx,
  viewer: Viewer,
  choice: BoardChoice & { closedOnly?: boolean; paginationOpts: PaginationOptions },
): Promise<PaginationResult<TaskRow>> {
  const { teamId, _id: memberId, kind } = viewer.member
  const { projectId, closedOnly = false } = choice
  if (projectId) await requireProject(ctx, viewer.member, projectId)
  const tasks =
    choice.mine && kind === 'person'
      ? ctx.db
          .query('tasks')
          .withIndex('by_team_owner_project_closed', (q) =>
            closedOrOpen(q.eq('teamId', teamId).eq('ownerId', memberId).eq('projectId', projectId), closedOnly),
          )
          .order('desc')
      : tasksOfProject(ctx, teamId, projectId, closedOnly)
  const result = await tasks.paginate(choice.paginationOpts)
  const chosen = await chosenTasks(viewer, result.page, choice)
  return { ...result, page: await Promise.all(chosen.map((task) => taskRow(ctx, viewer, task))) }
}

export async function boardPresenceFor(ctx: QueryCtx, viewer: Viewer): Promise<{ hasOpen: boolean; hasAny: boolean }> {
  const { teamId } = viewer.member
  const anyTask = await ctx.db
    .query('tasks')
    .withIndex('by_team_closed_created', (q) => q.eq('teamId', teamId))
    .first()
  return { hasOpen: await seesAny(viewer, tasksOfProject(ctx, teamId, undefined, false)), hasAny: anyTask !== null }
}

async function seesAny(viewer: Viewer, tasks: AsyncIterable<Task>): Promise<boolean> {
  let read = 0
  for await (const task of tasks) {
    if (await seesTask(viewer, task)) return true
    if (++read === MAX_PRESENCE_READ) return false
  }
  return false
}

/** Last worked on first. */
export async function openTasksToChoose(ctx: QueryCtx, viewer: Viewer): Promise<Task[]> {
  const tasks = await ctx.db
    .query('tasks')
    .withIndex('by_team_closed_workChanged', (q) => q.eq('teamId', viewer.member.teamId).eq('closedAt', undefined))
    .order('desc')
    .take(MAX_CHOICES)
  return seenTasks(viewer, tasks)
}

/** Open ones by urgency, then newest first; closed ones last closed first. */
function tasksOfProject(ctx: QueryCtx, teamId: Id<'teams'>, projectId: Id<'projects'> | undefined, isClosed: boolean) {
  return ctx.db
    .query('tasks')
    .withIndex('by_team_project_closed', (q) =>
      closedOrOpen(q.eq('teamId', teamId).eq('projectId', projectId), isClosed),
    )
    .order('desc')
}

function closedOrOpen(range: ByClosing, isClosed: boolean): IndexRange {
  return isClosed ? range.gt('closedAt', 0) : range.eq('closedAt', undefined)
}

function chosenTasks(viewer: Viewer, tasks: Task[], { mine }: BoardChoice): Promise<Task[]> {
  return seenTasks(viewer, mine ? tasks.filter((task) => isOwnWork(viewer.member, task)) : tasks)
}

/** An agent owns no tasks: its own are those that it made or works on. */
function isOwnWork({ _id: memberId, kind }: Doc<'members'>, task: Task): boolean {
  return kind === 'person'
    ? task.ownerId === memberId
    : task.createdBy === memberId || task.workerIds.includes(memberId)
}
