import { Button } from '../../components/Button'
import { IconButton } from '../../components/IconButton'
import type { InboxRow } from '../../lib/room/records'
import { agentOf } from '../../lib/work/work'
import { LeadFace } from './LeadFace'
import { finishedState, leadRun, rowId } from './rowRules'
import { useRowSetting } from './rowSetting'
import { doneWords, workingWords } from './summaryWords'

const MOST_FACES = 4

/** The one line that stands for Working or Done while it is folded. */
export function WorkingFold({ rows, done, onOpen }: { rows: InboxRow[]; done: boolean; onOpen: () => void }) {
  const { viewer, actions } = useRowSetting()
  const { count, trouble, tail } = done ? doneWords(rows) : workingWords(rows, viewer.me)
  return (
    <div className="inbox-fold">
      <button type="button" className="inbox-unfold" aria-expanded={false} onClick={onOpen}>
        <span className="inbox-faces" aria-hidden>
          {rows.slice(0, MOST_FACES).map((row) => {
            const lead = leadRun(row, viewer.me)
            const state = done ? finishedState(row) : 'working'
            return <LeadFace key={rowId(row)} who={agentOf(lead)} lead={lead} state={state} size={22} />
          })}
        </span>
        <span className="cut hush">
          <b>{count}</b>
          <span className="bad">{trouble}</span> {tail}
        </span>
      </button>
      {done && (
        <Button variant="quiet" small onClick={() => actions.settleAll(rows)}>
          Settle all
        </Button>
      )}
      <IconButton icon="chevron-down" label={done ? "Show what's done" : "Show what's working"} onClick={onOpen} />
    </div>
  )
}
