import type { Run } from '../../lib/room/records'
import { dropTrailingPrompts, failText } from '../../lib/states'
import { previewTerminal } from '../../lib/work/work'
import { Notice } from '../Notice'
import { shortLine } from './RunOutput'
import { useTerminalTail } from './useTerminalTail'

/** Why a failed run failed: what the room recorded, else its terminal's last words. */
export function RunFailure({ run }: { run: Run }) {
  const { terminal, tail = [] } = useTerminalTail(previewTerminal(run))
  const reason = failText(run.failReason) ?? shortLine(dropTrailingPrompts(tail).at(-1) ?? '')
  const exitCode = terminal?.exitCode
  if (!reason && exitCode === undefined) return null
  return (
    <Notice tone="failed">
      {exitCode !== undefined && <b>Exited with code {exitCode}. </b>}
      {reason}
    </Notice>
  )
}
