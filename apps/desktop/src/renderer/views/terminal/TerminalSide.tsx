import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { Access } from '@varlo/protocol'
import { ControlSide } from '../../components/control/ControlSide'
import { SuggestForm } from '../../components/control/SuggestForm'
import { Suggestions } from '../../components/control/Suggestions'
import { WheelRequests } from '../../components/control/WheelRequests'
import type { Rail } from '../../components/work/Rail'
import type { TerminalSuggestion, WheelRequest } from '../../lib/room/records'
import { useAct, useSession } from '../../lib/session'
import { InputLog } from './InputLog'
import type { TerminalFacts } from './terminalFacts'
import './terminalSide.css'

interface TerminalSideProps {
  terminalId: Id<'terminals'>
  access: Access
  facts: TerminalFacts
  /** Those that the viewer has to answer. */
  requests: WheelRequest[]
  suggestions: TerminalSuggestion[]
  rail: Rail
}

export function TerminalSide({ terminalId, access, facts, requests, suggestions, rail }: TerminalSideProps) {
  const { isLive, isDriver, isOffline } = facts
  const { members } = useSession()
  const answer = useAct(api.terminals.answerWheelRequest)
  const suggest = useAct(api.terminals.suggest, { success: 'Suggested' })
  const send = useAct(api.terminals.sendSuggestion)
  const dismiss = useAct(api.terminals.dismissSuggestion)
  return (
    <ControlSide label="Terminal controls" rail={rail}>
      <WheelRequests requests={requests} members={members} onAnswer={answer} />
      <section>
        <h2>Suggested commands</h2>
        <Suggestions
          kind="command"
          suggestions={suggestions.map(({ suggestionId, from, command }) => ({ suggestionId, from, text: command }))}
          isDriver={isDriver}
          offline={isOffline}
          onSend={(suggestionId, command) => send({ suggestionId, command })}
          onDismiss={(suggestionId) => dismiss({ suggestionId })}
        />
      </section>
      {isLive && !isDriver && (
        <SuggestForm
          title="Suggest a command"
          example="npm test"
          isCommand
          isAllowed={access !== 'watch'}
          onSuggest={(command) => suggest({ terminalId, command })}
        />
      )}
      <InputLog terminalId={terminalId} />
    </ControlSide>
  )
}
