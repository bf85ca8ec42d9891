import { Fragment } from 'react'
import type { TaskDetail } from '../../lib/room/records'
import { pullRequestLine, queueLine } from './taskWords'

/** What a task waits for, its place in a machine's queue, and its pull requests. */
export function TaskPlan({ task: { needs, queued, pullRequests } }: { task: TaskDetail }) {
  if (needs.length === 0 && !queued && pullRequests.length === 0) return null
  return (
    <section className="task-part" aria-label="Plan">
      <h2>Plan</h2>
      <dl className="task-facts">
        {needs.length > 0 && (
          <>
            <dt>Waits for</dt>
            <dd>{needs.map(({ title, closed }) => (closed ? `${title} (closed)` : title)).join(', ')}</dd>
          </>
        )}
        {queued && (
          <>
            <dt>Queued</dt>
            <dd>{queueLine(queued, needs)}</dd>
          </>
        )}
        {pullRequests.map((pullRequest) => (
          <Fragment key={pullRequest.pullRequestId}>
            <dt>Pull request</dt>
            <dd>
              <a className="link" href={pullRequest.url} target="_blank" rel="noreferrer">
                {pullRequestLine(pullRequest)}
              </a>
            </dd>
          </Fragment>
        ))}
      </dl>
    </section>
  )
}
