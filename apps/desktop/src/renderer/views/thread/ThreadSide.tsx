import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { Button } from '../../components/Button'
import { ControlSide } from '../../components/control/ControlSide'
import { type Suggestion, Suggestions } from '../../components/control/Suggestions'
import { WheelRequests } from '../../components/control/WheelRequests'
import type { Rail } from '../../components/work/Rail'
import { useToday } from '../../lib/react/useToday'
import type { WheelRequest } from '../../lib/room/records'
import { useAct, useSession, useZozuPaginatedQuery } from '../../lib/session'
import { formatTime } from '../../lib/words/format'
import type { ThreadFacts } from './threadFacts'
import { unsentReason } from './unsentReason'

const PAGE_MESSAGES = 30
const LINE_LENGTH = 200

interface ThreadSideProps {
  facts: ThreadFacts
  /** Those that the viewer has to answer. */
  requests: WheelRequest[]
  suggestions: Suggestion<Id<'suggestions'>>[]
  rail: Rail
}

export function ThreadSide({ facts, requests, suggestions, rail }: ThreadSideProps) {
  const { members } = useSession()
  const answer = useAct(api.threads.answerWheelRequest)
  const send = useAct(api.threads.sendSuggestion)
  const dismiss = useAct(api.threads.dismissSuggestion)
  return (
    <ControlSide label="Thread suggestions and activity" rail={rail}>
      <h2 className="thread-side-title">Suggestions and activity</h2>
      <WheelRequests requests={requests} members={members} onAnswer={answer} />
      <section>
        <h2>Suggested messages</h2>
        <Suggestions
          kind="message"
          suggestions={suggestions}
          isDriver={facts.isDriver}
          offline={facts.isOffline}
          isHeld={!facts.isReachable}
          onSend={(suggestionId, text) => send({ suggestionId, text })}
          onDismiss={(suggestionId) => dismiss({ suggestionId })}
        />
      </section>
      <SentLog runId={facts.run.runId} />
    </ControlSide>
  )
}

function SentLog({ runId }: { runId: Id<'runs'> }) {
  const { me } = useSession()
  useToday()
  const log = useZozuPaginatedQuery(api.threads.messages, { runId }, { initialNumItems: PAGE_MESSAGES })
  return (
    <section aria-label="Who sent what">
      <h2>Who sent what</h2>
      {(log.status === 'CanLoadMore' || log.status === 'LoadingMore') && (
        <Button variant="quiet" flush="start" small pending={log.isLoading} onClick={() => log.loadMore(PAGE_MESSAGES)}>
          Show earlier
        </Button>
      )}
      {log.results.length === 0 && !log.isLoading && <p className="hush">Nothing sent from Varlo Roda yet.</p>}
      <ol className="thread-sent">
        {log.results.toReversed().map(({ messageId, at, by, text, suggestedBy, status, error }) => (
          <li key={messageId}>
            <time className="hush" title={formatTime(at)}>
              {formatTime(at)}
            </time>
            <b>{by.memberId === me.memberId ? 'You' : by.name}</b>
            <span className="cut">{text.slice(0, LINE_LENGTH)}</span>
            {suggestedBy && <span className="hush">from {suggestedBy.name}</span>}
            {status === 'queued' && <span className="hush">queued</span>}
            {status === 'failed' && (
              <span className="bad" title={unsentReason(error)}>
                not sent
              </span>
            )}
          </li>
        ))}
      </ol>
    </section>
  )
}
