import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect, useMemo, useRef } from 'react'
import type { SharedTerminal } from '../../lib/room/records'
import { useSoftZozuQuery } from '../../lib/session'
import { outputTail } from '../../lib/states'

const TAIL_CHUNKS = 4

/** The last lines that a terminal printed, live, as plain text. Both are absent for one that can't be read. */
export function useTerminalTail(
  terminalId: Id<'terminals'> | undefined,
  lineCount = 3,
): { terminal: SharedTerminal | undefined; tail: string[] | undefined } {
  const terminal = useSoftZozuQuery(api.terminals.get, terminalId ? { terminalId } : 'skip')
  const afterSeq = tailStart(terminal?.outputSeq ?? 0)
  const asked = terminal ? { terminalId: terminal.terminalId, afterSeq, limit: 2 * TAIL_CHUNKS } : 'skip'
  const page = useSoftZozuQuery(api.terminals.output, asked, null)
  const tail = useMemo(() => (page ? tailOf(page.chunks, afterSeq, lineCount) : undefined), [page, afterSeq, lineCount])

  // While the next chunks load the last lines stay, or a busy terminal's preview would blink at every step.
  const last = useRef({ terminalId, tail })
  useEffect(() => {
    if (tail) last.current = { terminalId, tail }
  }, [terminalId, tail])
  const isMovingOn = terminal && page === undefined && last.current.terminalId === terminalId

  return { terminal, tail: isMovingOn ? last.current.tail : tail }
}

/** Moves in steps, so that a preview doesn't subscribe anew with every chunk. */
function tailStart(outputSeq: number): number {
  return Math.max(0, Math.floor(outputSeq / TAIL_CHUNKS - 1) * TAIL_CHUNKS)
}

function tailOf(chunks: readonly { data: string }[], afterSeq: number, lineCount: number): string[] {
  const text = chunks.map(({ data }) => data).join('')
  // A reading that begins in the middle may begin inside a line, or inside an escape sequence.
  return outputTail([afterSeq > 0 ? text.replace(/^[^\n]*/, '') : text], lineCount)
}
