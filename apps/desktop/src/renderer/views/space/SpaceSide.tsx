import type { ReactNode } from 'react'
import { Button } from '../../components/Button'
import { ControlSide } from '../../components/control/ControlSide'
import { SuggestForm } from '../../components/control/SuggestForm'
import { WheelRequests } from '../../components/control/WheelRequests'
import { Face } from '../../components/Faces'
import type { Rail } from '../../components/work/Rail'
import { useToday } from '../../lib/react/useToday'
import type { SpaceActionRow } from '../../lib/room/records'
import { formatTime } from '../../lib/words/format'
import { describeAction, failText } from './actionWords'
import type { ScreenInputs } from './screenInputs'
import { isLive } from './spaceStage'

const SHOWN_ACTIONS = 12
const SUGGESTION_LENGTH_MAX = 500

export function SpaceSide({ rail, stopButton, ...inputs }: ScreenInputs & { rail: Rail; stopButton: ReactNode }) {
  const { space, me, members, requests, actions, on } = inputs
  const { sharedBy } = space
  const isDriver = space.driver?.memberId === me
  return (
    <ControlSide label="Space controls" rail={rail}>
      {isDriver && <WheelRequests requests={requests} members={members} onAnswer={on.answerWheel} />}
      <SpaceSuggestions {...inputs} isDriver={isDriver} />
      {isLive(space) && !isDriver && (
        <SuggestForm
          title="Suggest an action"
          example="Open Settings, then Deploy"
          maxLength={SUGGESTION_LENGTH_MAX}
          isAllowed={space.access !== 'watch'}
          onSuggest={on.suggest}
        />
      )}
      <WhoDidWhat actions={actions} />
      <section className="space-about">
        <h2>This Space</h2>
        <p className="control-person">
          <Face who={sharedBy} size={20} />
          <span>{sharedBy.memberId === me ? 'Shared by you' : `Shared by ${sharedBy.name}`}</span>
        </p>
        <p className="help mono">{space.spaceRef}</p>
        {stopButton}
      </section>
    </ControlSide>
  )
}

function SpaceSuggestions({ suggestions, isDriver, on }: ScreenInputs & { isDriver: boolean }) {
  return (
    <section>
      <h2>Suggestions</h2>
      {suggestions.length === 0 && <p className="hush">None waiting.</p>}
      {suggestions.map(({ suggestionId, from, text }) => (
        <div key={suggestionId} className="control-request">
          <p className="control-person hush">
            <Face who={from} size={20} />
            <span>{from.name} suggests</span>
          </p>
          <p className="control-words">{text}</p>
          {isDriver && (
            <div className="control-acts">
              <Button forGood onClick={() => on.answerSuggestion({ suggestionId, done: true })}>
                Done
              </Button>
              <Button variant="quiet" onClick={() => on.answerSuggestion({ suggestionId, done: false })}>
                Dismiss
              </Button>
            </div>
          )}
        </div>
      ))}
    </section>
  )
}

function WhoDidWhat({ actions }: { actions: SpaceActionRow[] }) {
  useToday()
  return (
    <section>
      <h2>Who did what</h2>
      {actions.length === 0 ? (
        <p className="hush">No Space actions yet.</p>
      ) : (
        <ul className="space-actions">
          {actions.slice(0, SHOWN_ACTIONS).map(({ actionId, by, action, status, error, at }) => (
            <li key={actionId} title={formatTime(at)}>
              <b>{by.name}</b> {describeAction(action)}
              {status === 'failed' && `, not done: ${failText(error)}`}
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
