import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { StateIcon } from '../../../../components/StateIcon'
import { A2ARunActions } from '../../../../components/work/a2a/A2ARunActions'
import { A2ARunDetails } from '../../../../components/work/a2a/A2ARunDetails'
import { a2aStateLabel } from '../../../../components/work/a2a/a2aWords'
import { useNow } from '../../../../lib/react/useNow'
import { useZozuQuery } from '../../../../lib/session'
import { agoText } from '../../../../lib/words/format'
import { Setting } from '../../pieces/Setting'
import type { Agent } from '../agent'

export function AgentRuns({ agent: { agentId, name } }: { agent: Agent }) {
  const runs = useZozuQuery(api.a2a.runs, { agentId, limit: 20 })
  const now = useNow(1000, Boolean(runs?.length))
  const [openId, setOpenId] = useState<Id<'runs'>>()
  if (!runs?.length) return null
  return (
    <Setting label={`Runs sent to ${name}`}>
      <ul className="agents-runs">
        {runs.map((run) => {
          const isOpen = run.runId === openId
          const reported = run.private ? 'Private run' : a2aStateLabel(run.a2a?.externalState)
          return (
            <li key={run.runId}>
              <button
                type="button"
                className="going-row"
                aria-expanded={isOpen}
                onClick={() => setOpenId(isOpen ? undefined : run.runId)}
              >
                <StateIcon state={run.state} withLabel />
                <b className="grow cut">{run.title ?? 'Run'}</b>
                <span className="help cut">
                  {reported}, {agoText(run.stateChangedAt, now)}
                </span>
              </button>
              {isOpen && (
                <div className="agents-form">
                  {run.private ? (
                    <p className="hush">From a private conversation you're not in.</p>
                  ) : (
                    <A2ARunDetails run={run} now={now} inAgent />
                  )}
                  <A2ARunActions run={run} />
                </div>
              )}
            </li>
          )
        })}
      </ul>
    </Setting>
  )
}
