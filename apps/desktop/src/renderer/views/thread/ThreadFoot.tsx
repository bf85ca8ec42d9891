import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Notice } from '../../components/Notice'
import { RunState } from '../../components/work/RunState'
import { createRunCardClock } from '../../lib/react/useNow'
import { useAct } from '../../lib/session'
import { failText, isWaiting, showRun } from '../../lib/states'
import { MessageArea } from './MessageArea'
import { PendingMessages } from './PendingMessages'
import type { ThreadFacts } from './threadFacts'
import { WaitingCard } from './WaitingCard'

export function ThreadFoot({ facts }: { facts: ThreadFacts }) {
  const [clock] = useState(createRunCardClock)
  const interrupt = useAct(api.threads.interrupt, { success: 'Stopping this turn' })
  const { run, isOffline, isDriver, isReachable } = facts
  const { runId, prompt, state } = run
  const failure = state === 'failed' && failText(run.failReason)
  const { detail } = showRun(run, clock.read(), isOffline)
  return (
    <footer className="thread-foot thread-column">
      {failure && <Notice tone="failed">{failure}</Notice>}
      {/* Above the card: a line that comes would else move its buttons while someone is about to press one. */}
      <PendingMessages messages={facts.thread.pendingMessages} />
      {isWaiting(run) && prompt && <WaitingCard key={prompt.promptId} facts={facts} prompt={prompt} clock={clock} />}
      <MessageArea facts={facts} />
      <div className="thread-state">
        <RunState run={run} clock={clock} machineOffline={isOffline} />
        {isDriver && isReachable && state === 'working' && (
          <Button variant="quiet" small icon="stop" onClick={() => interrupt({ runId })}>
            Stop turn
          </Button>
        )}
      </div>
      {detail && <p className="help">{detail}</p>}
    </footer>
  )
}
