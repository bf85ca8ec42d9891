import type { Id } from '@varlo/backend/dataModel'
import type { Access } from '@varlo/protocol'
import { type Rail, RailClose } from '../../components/work/Rail'
import type { TerminalSuggestion, WheelRequest } from '../../lib/records'
import { InputLog } from './InputLog'
import { SuggestForm } from './SuggestForm'
import { Suggestions } from './Suggestions'
import type { TerminalFacts } from './terminalFacts'
import { WheelRequests } from './WheelRequests'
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
  return (
    <aside className="terminal-side" aria-label="Terminal controls">
      <RailClose rail={rail} />
      {requests.length > 0 && <WheelRequests requests={requests} />}
      <section>
        <h2>Suggested commands</h2>
        <Suggestions suggestions={suggestions} isDriver={isDriver} offline={isOffline} />
      </section>
      {isLive && !isDriver && <SuggestForm terminalId={terminalId} isAllowed={access !== 'watch'} />}
      <InputLog terminalId={terminalId} />
    </aside>
  )
}
