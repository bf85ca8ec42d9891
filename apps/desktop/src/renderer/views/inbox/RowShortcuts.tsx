import { Key } from '../../components/Key'
import type { InboxEntry } from './inboxLayout'
import { wheelRun } from './rowRules'
import { useRowSetting } from './rowSetting'

export function RowShortcuts({ entry: { section, row }, isAnswerable }: { entry: InboxEntry; isAnswerable: boolean }) {
  const { viewer, actions } = useRowSetting()
  return (
    <div className="inbox-keys" role="note" aria-label="Row shortcuts">
      {isAnswerable && <Hint press="A" to="Allow" />}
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
