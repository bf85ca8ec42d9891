/*
 * Merges two sources into one list for a member: its message alerts, and the givenMessages rows
 * whose alert names it. Both take their seq from one count, so the union can be sorted and cut as
 * a whole. alertOf makes the alert that puts a row into the list, and forgetWorkAlerts clears it
 * once the run has ended.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import type { MemberRef } from '../members/memberRefs'
import { type AddressedAlert, type AlertChoice, listAlerts, MAX_LISTED_ALERTS, nextAlertSeq } from '../messages/alerts'
import { MAX_LINE_LENGTH, shortened } from '../messages/words'
import { getRow } from '../rows'
import { isPrivateTo } from './rights'
import { workTitle } from './runs'
import { openViewer, type Viewer } from './viewer'

const MAX_FORGOTTEN = 500

/** Work that an agent was given, or what was said to it about that since. */
export interface WorkAlert {
  seq: number
  runId: Id<'runs'>
  taskId?: Id<'tasks'>
  title?: string
  author: MemberRef
  reason: 'given' | 'reply'
  preview: string
  at: number
}

/** Both are counted together, so one cursor serves an agent for all that it should hear. */
export async function listAlertsAndWork(
  ctx: QueryCtx,
  member: Doc<'members'>,
  choice: AlertChoice,
): Promise<(AddressedAlert | WorkAlert)[]> {
  const { after, since, limit = MAX_LISTED_ALERTS } = choice
  // The work side alone may fill the limit, so the union is cut again below.
  const alerts = [...(await listAlerts(ctx, member, choice)), ...(await listWork(ctx, openViewer(ctx, member), choice))]
  const oldestFirst = alerts.sort((one, other) => one.seq - other.seq)
  // With a cursor the oldest come first, so that none is skipped. With after 4, limit 2 and seqs
  // 5, 7 and 6, 8, it returns 5 and 6; after 6 then gives 7 and 8.
  if (after !== undefined) return oldestFirst.slice(0, limit)
  return (since !== undefined ? oldestFirst.slice(0, limit) : oldestFirst.slice(-limit)).reverse()
}

/** Put on what is said to an agent about its work. */
export async function alertOf(ctx: MutationCtx, memberId: Id<'members'>) {
  return { memberId, seq: await nextAlertSeq(ctx, memberId) }
}

/** Work that has ended waits for nobody. */
export async function forgetWorkAlerts(ctx: MutationCtx, runId: Id<'runs'>): Promise<void> {
  const said = await ctx.db
    .query('givenMessages')
    .withIndex('by_run_kind', (q) => q.eq('runId', runId))
    .take(MAX_FORGOTTEN)
  // Without its alert a row falls out of both index ranges in listWork, but the message itself
  // stays.
  for (const { _id, alert } of said) if (alert) await ctx.db.patch(_id, { alert: undefined })
}

async function listWork(
  ctx: QueryCtx,
  viewer: Viewer,
  { after, since, limit = MAX_LISTED_ALERTS }: AlertChoice,
): Promise<WorkAlert[]> {
  const said = ctx.db.query('givenMessages')
  // With no cursor it reads from the newest down, so that the limit keeps the latest.
  const ofViewer =
    since === undefined
      ? said
          .withIndex('by_alert_seq', (q) => q.eq('alert.memberId', viewer.member._id).gt('alert.seq', after ?? 0))
          .order(after === undefined ? 'desc' : 'asc')
      : said.withIndex('by_alert_at', (q) => q.eq('alert.memberId', viewer.member._id).gte('at', since))
  return Promise.all((await ofViewer.take(limit)).map((row) => workAlert(ctx, viewer, row)))
}

async function workAlert(
  ctx: QueryCtx,
  viewer: Viewer,
  { runId, kind, text, at, from, alert }: Doc<'givenMessages'>,
): Promise<WorkAlert> {
  const run = await getRow(ctx, runId)
  // A hidden run still gives an entry with its seq, only without title and preview.
  const isHidden = await isPrivateTo(viewer, run)
  return {
    seq: alert?.seq ?? 0,
    runId,
    taskId: run.taskId,
    title: isHidden ? undefined : await workTitle(ctx, run),
    author: await viewer.memberRef(from),
    reason: kind === 'reply' ? 'reply' : 'given',
    preview: isHidden ? '' : shortened(text.replace(/\s+/g, ' '), MAX_LINE_LENGTH),
    at,
  }
}
