import { Key } from '../../components/Key'
import { useStanding } from '../../components/standing'
import type { Run } from '../../lib/room/records'
import type { InboxEntry } from './inboxLayout'
import { wheelRun } from './rowRules'
import { useRowSetting } from './rowSetting'

interface RowShortcutsProps {
  entry: InboxEntry
  /** The run whose approval the key would give. */
  approval: Run | undefined
}

export function RowShortcuts({ entry: { section, row }, approval }: RowShortcutsProps) {
  const allowHint = useStanding<HTMLSpanElement>(true)
  const { viewer, actions } = useRowSetting()
  return (
    <div className="inbox-keys" role="note" aria-label="Row shortcuts">
      {approval && (
        <span key={approval.prompt?.promptId} ref={allowHint} data-allow-hint>
          <Hint press="A" to="Allow" />
        </span>
      )}
      {section === 'done' && (
        <button type="button" tabIndex={-1} onClick={() => actions.settle(row)}>
          <Hint press="S" to="Settle" />
        </button>
      )}
      {section !== 'needsYou' && <Hint press="Z" to="Snooze" />}
      {wheelRun(row, viewer) && <Hint press="H" to="Hand off" />}
      <Hint press="↵" to="Open" />
    </div>
  )
}

function Hint({ press, to }: { press: string; to: string }) {
  return (
    <span>
      <Key>{press}</Key> {to}
    </span>
  )
}
