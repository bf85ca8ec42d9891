import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect } from 'react'
import { IconButton } from '../../components/IconButton'
import { TitleRow } from '../../components/TitleRow'
import { DriverPill } from '../../components/work/DriverPill'
import { RailToggle, useRail } from '../../components/work/Rail'
import { harnessLabel } from '../../lib/format'
import { useNav } from '../../lib/nav'
import { INBOX_ROUTE } from '../../lib/routes'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { AccessBar } from './AccessBar'
import { EndedNote, LiveNotes } from './TerminalNotes'
import { TerminalSide } from './TerminalSide'
import { terminalFacts } from './terminalFacts'
import { howItEnded } from './terminalWords'
import { WheelControls } from './WheelControls'
import { XtermPane } from './XtermPane'
import './terminal.css'

const WATCH_EVERY_MS = 15_000

export function TerminalView({ terminalId }: { terminalId: Id<'terminals'> }) {
  const nav = useNav()
  const { me, isAdmin } = useSession()
  const terminal = useZozuQuery(api.terminals.get, { terminalId })
  const facts = terminalFacts(terminal, useZozuQuery(api.machines.list, {}), { ...me, isAdmin })
  const { isLive, isOffline, isDriver } = facts
  const run = useZozuQuery(api.runs.get, terminal && !isLive ? { runId: terminal.runId } : 'skip')
  const suggestions = useZozuQuery(api.terminals.suggestions, isLive ? { terminalId } : 'skip') ?? []
  const requests = useZozuQuery(api.terminals.wheelRequests, isLive && isDriver ? { terminalId } : 'skip') ?? []
  const waiting = suggestions.length + requests.length
  const rail = useRail(waiting > 0)
  useWatching(terminalId, isLive)

  const title = terminal ? terminal.title || harnessLabel(terminal.tool) : 'Terminal'
  const ended = terminal && !isLive ? howItEnded(terminal, run) : undefined
  return (
    <div className="terminal-view">
      <TitleRow
        lead={<IconButton icon="chevron-left" label="Back" onClick={() => nav.go(INBOX_ROUTE)} />}
        title={<span title={title}>{title}</span>}
        beside={terminal && <DriverPill driver={terminal.driver} me={me.memberId} ended={ended} />}
      >
        {terminal && isLive && !isOffline && <WheelControls terminal={terminal} facts={facts} />}
        <RailToggle
          rail={rail}
          label={isLive ? 'Suggestions' : 'Activity'}
          waiting={waiting}
          urgent={requests.length > 0}
        />
      </TitleRow>
      {!ended && <AccessBar terminal={terminal} facts={facts} />}
      {terminal && isLive && <LiveNotes terminal={terminal} facts={facts} />}
      {terminal && ended && <EndedNote terminal={terminal} facts={facts} run={run} />}
      <div className="terminal-body">
        <XtermPane
          terminalId={terminalId}
          keyboardOn={facts.isKeyboardOn}
          responderScreenId={terminal?.responderScreenId}
          driverName={terminal?.driver?.name}
          live={isLive}
          offline={isOffline}
        />
        {rail.open && (
          <TerminalSide
            terminalId={terminalId}
            access={terminal?.access ?? 'watch'}
            facts={facts}
            requests={requests}
            suggestions={suggestions}
            rail={rail}
          />
        )}
      </div>
    </div>
  )
}

/** Nothing is sent on leaving: the room forgets a watcher who falls silent. */
function useWatching(terminalId: Id<'terminals'>, isLive: boolean): void {
  const watch = useAct(api.terminals.watch)
  useEffect(() => {
    if (!isLive) return
    const beat = () => void watch({ terminalId })
    beat()
    const timer = setInterval(beat, WATCH_EVERY_MS)
    return () => clearInterval(timer)
  }, [watch, terminalId, isLive])
}
