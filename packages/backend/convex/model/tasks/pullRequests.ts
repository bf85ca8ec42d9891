import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { differs, getRow } from '../rows'
import type { PullRequestFacts } from './tables'

const MAX_LINKED = 20
const READ_AGAIN_MS = 5 * MINUTE_MS
// Owner and name go into the path of a request, so nothing but GitHub's own characters may pass.
const PULL_REQUEST_URL =
  /^https:\/\/(?:www\.)?github\.com\/([\w-]+\/(?!\.{1,2}\/)[\w.-]+)\/pull\/(\d{1,9})(?:[/?#].*)?$/i

export interface PullRequest extends PullRequestFacts {
  pullRequestId: Id<'taskPullRequests'>
  repo: string
  number: number
  url: string
}

export async function linkToTask(ctx: MutationCtx, task: Doc<'tasks'>, typed: string): Promise<Id<'taskPullRequests'>> {
  const [, repo, digits] = PULL_REQUEST_URL.exec(typed.trim()) ?? []
  if (!repo) refuse('invalid', 'Pass the address of a pull request: https://github.com/owner/name/pull/12')
  const number = Number(digits)
  const url = `https://github.com/${repo}/pull/${number}`
  const linked = await pullRequestsOf(ctx, task._id)
  const known = linked.find((pullRequest) => pullRequest.url.toLowerCase() === url.toLowerCase())
  if (known) return known._id
  if (linked.length >= MAX_LINKED) refuse('conflict', `A task can link at most ${MAX_LINKED} pull requests.`)
  const fields = { teamId: task.teamId, taskId: task._id, repo, number, url }
  const pullRequestId = await ctx.db.insert('taskPullRequests', fields)
  await followPullRequest(ctx, { pullRequestId, repo, number })
  return pullRequestId
}

/** Its next turn is booked before it is read, since a room that stops meanwhile ends the reading for good. */
export async function followPullRequest(
  ctx: MutationCtx,
  asked: { pullRequestId: Id<'taskPullRequests'>; repo: string; number: number },
): Promise<void> {
  const { state, taskId } = await getRow(ctx, asked.pullRequestId)
  if (state === 'merged' || state === 'closed') return
  await ctx.scheduler.runAfter(0, internal.tasks.readPullRequest, asked)
  const { closedAt } = await getRow(ctx, taskId)
  if (closedAt === undefined) await ctx.scheduler.runAfter(READ_AGAIN_MS, internal.tasks.askGitHub, asked)
}

/** A reading that failed leaves what was known before. */
export async function keepReading(ctx: MutationCtx, pullRequestId: Id<'taskPullRequests'>, facts: PullRequestFacts) {
  const pullRequest = await getRow(ctx, pullRequestId)
  const fields = { error: undefined, ...facts }
  if (differs(pullRequest, fields)) await ctx.db.patch(pullRequestId, fields)
}

export function pullRequestsOf(ctx: QueryCtx, taskId: Id<'tasks'>): Promise<Doc<'taskPullRequests'>[]> {
  return ctx.db
    .query('taskPullRequests')
    .withIndex('by_task', (q) => q.eq('taskId', taskId))
    .take(MAX_LINKED)
}

export function showPullRequest(pullRequest: Doc<'taskPullRequests'>): PullRequest {
  const { _id: pullRequestId, repo, number, url, title, state, review, checks, error } = pullRequest
  return { pullRequestId, repo, number, url, title, state, review, checks, error }
}
