import { Cmd, Sentence } from '../../components/Cmd'
import { useTerminalTail } from '../../components/work/useTerminalTail'
import { previewTerminal } from '../../lib/work/work'
import type { InboxEntry } from './inboxLayout'
import { previewedRun, type ReasonFacts, reasonPieces } from './reasonWords'
import { useRowSetting } from './rowSetting'

const CLASSES = { muted: 'hush', failure: 'bad' }

/** A row's second line. Output of its terminal redraws this alone. */
export function Reason({ entry, ...facts }: { entry: InboxEntry } & Pick<ReasonFacts, 'lead' | 'delivery'>) {
  const { viewer } = useRowSetting()
  const { terminal, tail } = useTerminalTail(previewTerminal(previewedRun(entry)))
  const pieces = reasonPieces(entry, viewer, { ...facts, tail, exitCode: terminal?.exitCode })
  return (
    <span className="inbox-reason">
      {pieces.map(({ text, look, isStatus }, index) =>
        look === 'command' ? (
          <Cmd key={index}>{text}</Cmd>
        ) : (
          <span key={index} className={look && CLASSES[look]} role={isStatus ? 'status' : undefined}>
            <Sentence>{text}</Sentence>
          </span>
        ),
      )}
    </span>
  )
}
