import type { ReportedRunState } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { repoKey } from '../../lib/repos'
import type { MemberRef } from '../members/memberRefs'
import { projectsOf } from '../projects/projects'
import { getRow, takeFitting } from '../rows'
import { commanderOf, isLive, isPrivateTo, isVisibleToTeam, maySeeRun, runHears } from './rights'
import { goingRunsIn, MAX_LISTED_RUNS } from './runs'
import { type Run, showRuns } from './showRun'
import type { Viewer } from './viewer'

const ENDED_LISTED_MS = 7 * DAY_MS

export interface LiveRun {
  runId: Id<'runs'>
  label: string
  harness: string
  state: ReportedRunState
  startedAt: number
  title?: string
  task?: { title: string }
  private: boolean
  /** Whom it hears as its driver: its starter while nobody has accepted the control. */
  driver: MemberRef
  accountable?: MemberRef
  hearing: Doc<'runs'>['hearing']
  hears: Doc<'runs'>['hears']
  hearsYou: boolean
  visibleToTeam: boolean
  /** It speaks as its machine, and so only in the team's channels. */
  inChannelsOnly?: boolean
  machine?: { name: string }
}

export interface UnfiledRun extends Run {
  suggestedProjects: { projectId: Id<'projects'>; name: string }[]
}

export async function liveRuns(ctx: QueryCtx, viewer: Viewer, only?: Id<'runs'>): Promise<LiveRun[]> {
  const { teamId } = viewer.member
  const rows: LiveRun[] = []
  for (const run of only ? [await ctx.db.get(only)] : await goingRunsIn(ctx, teamId)) {
    if (run?.teamId !== teamId) continue
    const driverId = commanderOf(run)
    if (driverId && isLive(run) && maySeeRun(viewer.member, run)) rows.push(await liveRun(ctx, viewer, run, driverId))
  }
  return rows
}

export async function unfiledRuns(ctx: QueryCtx, viewer: Viewer): Promise<UnfiledRun[]> {
  const { teamId } = viewer.member
  const listed = await unfiledIn(ctx, teamId)
  listed.sort((a, b) => b._creationTime - a._creationTime)

  // The fewer repositories a project has, the more it says that it has this one.
  const projects = (await projectsOf(ctx, teamId))
    .sort((a, b) => a.repos.length - b.repos.length)
    .map(({ projectId, name, repos }) => ({ choice: { projectId, name }, keys: new Set(repos.map(repoKey)) }))
  return (await showRuns(viewer, listed)).map((run) => {
    const key = repoKey(run.repo ?? '')
    return { ...run, suggestedProjects: projects.filter(({ keys }) => keys.has(key)).map(({ choice }) => choice) }
  })
}

export async function unfiledIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'runs'>[]> {
  const going = ctx.db
    .query('runs')
    .withIndex('by_team_task_ended', (q) => q.eq('teamId', teamId).eq('taskId', undefined).eq('endedAt', undefined))
    .order('desc')
  const ended = await ctx.db
    .query('runs')
    .withIndex('by_team_task_ended', (q) =>
      q
        .eq('teamId', teamId)
        .eq('taskId', undefined)
        .gt('endedAt', Date.now() - ENDED_LISTED_MS),
    )
    .order('desc')
    .take(MAX_LISTED_RUNS)
  return [...(await takeFitting(going, MAX_LISTED_RUNS)), ...ended].filter(isUnfiled)
}

export function isUnfiled({ taskId, settledAt, place }: Doc<'runs'>): boolean {
  return taskId === undefined && settledAt === undefined && !place
}

async function liveRun(ctx: QueryCtx, viewer: Viewer, run: Doc<'runs'>, driverId: Id<'members'>): Promise<LiveRun> {
  const { _id: runId, label, harness, state, startedAt, hearing, hears } = run
  const isPrivate = await isPrivateTo(viewer, run)
  const driver = await viewer.memberRef(driverId)
  const machine = run.machineId && (await viewer.linkedMachine(run.machineId))
  return {
    runId,
    label,
    harness,
    state,
    startedAt,
    title: isPrivate ? undefined : run.title,
    task: run.taskId && !isPrivate ? { title: (await getRow(ctx, run.taskId)).title } : undefined,
    private: isPrivate,
    driver,
    accountable: driver.addedBy && (await viewer.memberRef(driver.addedBy.memberId)),
    hearing,
    hears,
    hearsYou: await runHears(ctx, run, viewer.member),
    visibleToTeam: await isVisibleToTeam(ctx, run),
    inChannelsOnly: run.voice !== undefined || undefined,
    machine: machine && { name: machine.name },
  }
}
