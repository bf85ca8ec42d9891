import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { MemberName, MemberRef } from '../members/memberRefs'
import { getRow } from '../rows'
import { isWaiting, runsOfTask } from '../runs/runs'
import { type Run, showRuns } from '../runs/showRun'
import { showWholeRuns, type WholeRun } from '../runs/showWholeRun'
import type { Viewer } from '../runs/viewer'
import { type LinkedFile, linkedFilesOf } from './linkedFiles'
import { needsOf } from './needs'
import { type PullRequest, pullRequestsOf, showPullRequest } from './pullRequests'
import { findQueueEntry } from './queueEntries'
import type { Column, TaskState } from './workState'

export interface TaskSummary {
  taskId: Id<'tasks'>
  title: string
  owner: MemberRef
  projectId?: Id<'projects'>
  column: Column
  state: TaskState
  settled: boolean
  private: boolean
  closedAt?: number
  keptRunId?: Id<'runs'>
  createdAt: number
}

/** As the window's board shows a task. */
export interface TaskRow extends TaskSummary {
  runs: Run[]
}

/** As agents and event streams read a task. */
export interface TaskCard extends TaskSummary {
  description?: string
  createdBy: MemberName
  /** It is open, and every task that it needs is closed. */
  ready: boolean
  needs: { taskId: Id<'tasks'>; closed: boolean }[]
  /** Behind it the board has left out others, open or closed as it is, for want of room. */
  isEdge?: true
}

export interface TaskDetail extends TaskCard {
  runs: WholeRun[]
  needs: { taskId: Id<'tasks'>; title: string; closed: boolean }[]
  waitingOn: MemberName[]
  queued?: { machine: { machineId: Id<'machines'>; name: string }; lastRefusal?: string }
  pullRequests: PullRequest[]
  projectFiles: LinkedFile[]
}

export async function taskRow(ctx: QueryCtx, viewer: Viewer, task: Doc<'tasks'>): Promise<TaskRow> {
  return { ...(await taskSummary(viewer, task)), runs: await showRuns(viewer, await runsOfTask(ctx, task._id)) }
}

export async function taskCard(viewer: Viewer, task: Doc<'tasks'>, needs: Doc<'taskNeeds'>[]): Promise<TaskCard> {
  const { memberId, name } = await viewer.memberRef(task.createdBy)
  return {
    ...(await taskSummary(viewer, task)),
    description: task.description,
    createdBy: { memberId, name },
    ready: task.closedAt === undefined && !task.channelId && needs.every((need) => need.closed),
    needs: needs.map(({ needsTaskId, closed }) => ({ taskId: needsTaskId, closed })),
  }
}

export async function taskDetail(ctx: QueryCtx, viewer: Viewer, task: Doc<'tasks'>): Promise<TaskDetail> {
  const card = await taskCard(viewer, task, await needsOf(ctx, task._id))
  const runs = await showWholeRuns(ctx, viewer, await runsOfTask(ctx, task._id))
  const entry = await findQueueEntry(ctx, task._id)
  const machine = entry && !entry.runId && (await viewer.linkedMachine(entry.machineId))
  return {
    ...card,
    runs,
    needs: await Promise.all(
      card.needs.map(async (need) => ({ ...need, title: (await getRow(ctx, need.taskId)).title })),
    ),
    waitingOn: waitingOn(runs, card.owner),
    queued: machine
      ? { machine: { machineId: machine._id, name: machine.name }, lastRefusal: entry.lastRefusal }
      : undefined,
    pullRequests: (await pullRequestsOf(ctx, task._id)).map(showPullRequest),
    projectFiles: await linkedFilesOf(ctx, task._id),
  }
}

export function taskChoice({
  _id: taskId,
  title,
  projectId,
}: Doc<'tasks'>): Pick<TaskSummary, 'taskId' | 'title' | 'projectId'> {
  return { taskId, title, projectId }
}

/** The drivers of the waiting runs, each once; the owner for a run without one. */
export function waitingOn(runs: Run[], owner: MemberName): MemberName[] {
  const members = runs.filter(isWaiting).map((run) => run.driver ?? owner)
  return [...new Map(members.map(({ memberId, name }) => [memberId, { memberId, name }])).values()]
}

async function taskSummary(viewer: Viewer, task: Doc<'tasks'>): Promise<TaskSummary> {
  const { _id: taskId, title, projectId, column, state, closedAt, keptRunId, createdAt } = task
  return {
    taskId,
    title,
    owner: await viewer.memberRef(task.ownerId),
    projectId,
    column,
    state,
    settled: task.settledAt !== undefined,
    private: task.channelId !== undefined,
    closedAt,
    keptRunId,
    createdAt,
  }
}
