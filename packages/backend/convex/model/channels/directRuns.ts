import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { teamRunWarning } from '../../lib/mentionables'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { isLive, isVisibleToTeam, isWatchedOutside, requireReadableRun } from '../runs/rights'
import { findReadState } from './readStates'
import type { NamedRun } from './tables'

export type RunWarning = NamedRun & { warning: string }

export type DirectRun = NamedRun & {
  warning?: string
  seenBy?: 'team' | 'others'
  /** `saved`: it gets copies in its workspace. `stay`: it only hears of them. Absent: it takes them itself. */
  files?: 'saved' | 'stay'
}

export function showDirectRuns(ctx: QueryCtx, channel: Doc<'channels'>): Promise<DirectRun[]> {
  return Promise.all(
    (channel.runs ?? []).map(async (named) => {
      const run = await getRow(ctx, named.runId)
      if (!isLive(run) || !run.machineId) return named
      return { ...named, ...(await exposureOf(ctx, run, channel)), files: await filesOf(ctx, run, run.machineId) }
    }),
  )
}

export async function warningsIn(ctx: QueryCtx, channel: Doc<'channels'>): Promise<RunWarning[]> {
  const runs = await showDirectRuns(ctx, channel)
  return runs.flatMap(({ runId, label, warning }) => (warning ? { runId, label, warning } : []))
}

/** A member is asked once for each run. Gives what their read state is to remember, when that is new. */
export async function requireWarningsHeeded(
  ctx: QueryCtx,
  member: Doc<'members'>,
  channel: Doc<'channels'>,
  isAcknowledged = false,
): Promise<Id<'runs'>[] | undefined> {
  const warnings = await warningsIn(ctx, channel)
  if (warnings.length === 0) return undefined
  const warned = (await findReadState(ctx, member._id, channel._id))?.warned ?? []
  const unheeded = warnings.filter(({ runId }) => !warned.includes(runId))
  if (unheeded.length === 0) return undefined
  if (!isAcknowledged) refuse('warning_required', unheeded.map(({ warning }) => warning).join(' '))
  return [...warned, ...unheeded.map(({ runId }) => runId)]
}

export async function requireLiveRun(ctx: QueryCtx, member: Doc<'members'>, runId: Id<'runs'>): Promise<Doc<'runs'>> {
  const run = await requireReadableRun(ctx, member, runId)
  return isLive(run) ? run : refuse('forbidden', `${run.label} is no longer live, so it takes no messages.`)
}

async function filesOf(ctx: QueryCtx, { terminalId }: Doc<'runs'>, machineId: Id<'machines'>) {
  if (terminalId) return (await getRow(ctx, terminalId)).cwd ? 'saved' : 'stay'
  return (await getRow(ctx, machineId)).features.includes('run_message_files') ? undefined : 'stay'
}

async function exposureOf(ctx: QueryCtx, run: Doc<'runs'>, channel: Doc<'channels'>) {
  if (await isVisibleToTeam(ctx, run)) return { seenBy: 'team', warning: teamRunWarning(run.label) } as const
  if (!isWatchedOutside(run, channel)) return undefined
  const warning = `${run.label}'s output is visible outside this direct message, so messages to it aren't private.`
  return { seenBy: 'others', warning } as const
}
