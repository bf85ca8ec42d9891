import type { Id } from '@varlo/backend/dataModel'
import { dropTrailingPrompts } from '../../lib/states'
import { useTerminalTail } from './useTerminalTail'
import './RunOutput.css'

const MAX_LINE_LENGTH = 240
const SPARE_LINES_FOR_PROMPTS = 2

interface RunOutputProps {
  terminalId: Id<'terminals'>
  onOpen: () => void
  lines?: number
  finished?: boolean
  /** Its lines wrap, so that the whole of an error can be read. */
  failed?: boolean
}

/** What a run's terminal printed last. A press opens the terminal. */
export function RunOutput({ terminalId, onOpen, lines: lineCount = 3, finished, failed }: RunOutputProps) {
  const { terminal, tail } = useTerminalTail(terminalId, lineCount + SPARE_LINES_FOR_PROMPTS)
  if (!terminal || !tail) return null
  const lines = (finished ? dropTrailingPrompts(tail) : tail).slice(-lineCount).map(shortLine)
  const startFailure = terminal.status === 'failed' && terminal.failReason
  return (
    <button type="button" className="run-output" data-failed={failed || undefined} onClick={onOpen}>
      <span className="unseen">Open the terminal.{lines.length > 0 && ' Last output:'}</span>
      {startFailure && <span>Didn't start: {startFailure}</span>}
      {lines.map((line, index) => (
        <span key={index}>{line}</span>
      ))}
      {lines.length === 0 && !startFailure && <span data-quiet>No output yet</span>}
    </button>
  )
}

export function shortLine(line: string): string {
  return line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH - 1)}…` : line
}
