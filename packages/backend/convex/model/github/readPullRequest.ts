import { type Infer, v } from 'convex/values'
import type { PullRequestFacts } from '../tasks/tables'
import { ask, failureText, installationToken, isMissing } from './client'

const FAILING_CONCLUSIONS = ['failure', 'timed_out', 'cancelled', 'action_required']

const vPull = v.object({
  title: v.string(),
  state: v.string(),
  draft: v.optional(v.boolean()),
  merged: v.optional(v.boolean()),
  head: v.object({ sha: v.string() }),
})
const vReviews = v.array(v.object({ state: v.string(), user: v.union(v.null(), v.object({ login: v.string() })) }))
const vChecks = v.object({ check_runs: v.array(v.object({ conclusion: v.union(v.null(), v.string()) })) })

/** In an action; without an installation, as a public one. What goes wrong comes back as `error`. */
export async function readPullRequest(
  repo: string,
  number: number,
  installationId: number | null,
): Promise<PullRequestFacts> {
  try {
    const token = installationId === null ? undefined : await installationToken(installationId)
    const pull = await ask(`/repos/${repo}/pulls/${number}`, vPull, token)
    const reviews = await ask(`/repos/${repo}/pulls/${number}/reviews?per_page=100`, vReviews, token)
    const commit = encodeURIComponent(pull.head.sha)
    const checks = await ask(`/repos/${repo}/commits/${commit}/check-runs?per_page=100`, vChecks, token)
    return { title: pull.title, state: stateOf(pull), review: verdictOf(reviews), checks: outcomeOf(checks) }
  } catch (error) {
    return {
      error: isMissing(error) ? "GitHub doesn't show this pull request. It may be private." : failureText(error),
    }
  }
}

function stateOf({ state, draft, merged }: Infer<typeof vPull>): PullRequestFacts['state'] {
  if (state === 'open') return draft ? 'draft' : 'open'
  return merged ? 'merged' : 'closed'
}

/** Each reviewer's last verdict counts. A mere comment is none. */
function verdictOf(reviews: Infer<typeof vReviews>): PullRequestFacts['review'] {
  const judged = reviews.filter(({ state }) => state !== 'COMMENTED' && state !== 'PENDING')
  const verdicts = [...new Map(judged.map(({ user, state }) => [user?.login, state])).values()]
  if (verdicts.includes('CHANGES_REQUESTED')) return 'changes_requested'
  return verdicts.includes('APPROVED') ? 'approved' : 'none'
}

function outcomeOf({ check_runs: runs }: Infer<typeof vChecks>): PullRequestFacts['checks'] {
  if (runs.length === 0) return 'none'
  if (runs.some(({ conclusion }) => conclusion && FAILING_CONCLUSIONS.includes(conclusion))) return 'failing'
  return runs.some(({ conclusion }) => conclusion === null) ? 'pending' : 'passing'
}
