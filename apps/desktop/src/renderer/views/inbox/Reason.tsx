import type { Id } from '@varlo/backend/dataModel'
import { Cmd } from '../../components/Cmd'
import { useTerminalTail } from '../../components/work/useTerminalTail'
import type { AnswerDelivery } from '../../lib/states'
import { previewTerminal } from '../../lib/work'
import type { InboxEntry } from './inboxLayout'
import { previewedRun, type ReasonFacts, reasonPieces } from './reasonWords'
import { useRowSetting } from './rowSetting'

const CLASSES = { muted: 'hush', failure: 'bad' }

interface ReasonProps {
  entry: InboxEntry
  delivery: AnswerDelivery
}

/** A row's second line. Output of its terminal redraws this alone. */
export function Reason({ readsTerminal, ...props }: ReasonProps & { readsTerminal: boolean }) {
  const terminalId = readsTerminal && previewTerminal(previewedRun(props.entry))
  return terminalId ? <ReasonWithTail {...props} terminalId={terminalId} /> : <ReasonLine {...props} />
}

function ReasonWithTail({ terminalId, ...props }: ReasonProps & { terminalId: Id<'terminals'> }) {
  const { terminal, tail } = useTerminalTail(terminalId)
  return <ReasonLine {...props} tail={tail} exitCode={terminal?.exitCode} />
}

function ReasonLine({ entry, ...facts }: ReasonProps & ReasonFacts) {
  const { viewer } = useRowSetting()
  return (
    <span className="inbox-reason">
      {reasonPieces(entry, viewer, facts).map(({ text, look, isStatus }, index) =>
        look === 'command' ? (
          <Cmd key={index}>{text}</Cmd>
        ) : (
          <span key={index} className={look && CLASSES[look]} role={isStatus ? 'status' : undefined}>
            {text}
          </span>
        ),
      )}
    </span>
  )
}
