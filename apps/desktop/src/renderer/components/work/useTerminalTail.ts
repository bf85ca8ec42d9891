import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect, useMemo, useRef, useState } from 'react'
import type { SharedTerminal } from '../../lib/room/records'
import { useSoftZozuQuery } from '../../lib/session'
import { outputTail } from '../../lib/states'

const TAIL_CHUNKS = 4
// Each typed key is echoed as a chunk of its own, so after a typed line the last few hold next to nothing.
const TYPED_CHUNK_LENGTH = 64
const FURTHER_BACK_CHUNKS = 256

/** The last lines that a terminal printed, live, as plain text. Both are absent for one that can't be read. */
export function useTerminalTail(
  terminalId: Id<'terminals'> | undefined,
  lineCount = 3,
): { terminal: SharedTerminal | undefined; tail: string[] | undefined } {
  const terminal = useSoftZozuQuery(api.terminals.get, terminalId ? { terminalId } : 'skip')
  const afterSeq = tailStart(terminal?.outputSeq ?? 0)
  const asked = terminal ? { terminalId: terminal.terminalId, afterSeq, limit: 2 * TAIL_CHUNKS } : 'skip'
  const page = useSoftZozuQuery(api.terminals.output, asked, null)
  const near = useMemo(() => page && tailOf(page.chunks, afterSeq, lineCount), [page, afterSeq, lineCount])

  const [wasTyped, setTyped] = useState(false)
  const isTyped = page && near ? afterSeq > 0 && near.length < lineCount && page.chunks.every(isSmall) : wasTyped
  if (isTyped !== wasTyped) setTyped(isTyped)
  const farSeq = tailStart(terminal?.outputSeq ?? 0, FURTHER_BACK_CHUNKS)
  const farAsked = terminal && isTyped ? { terminalId: terminal.terminalId, afterSeq: farSeq } : 'skip'
  const farPage = useSoftZozuQuery(api.terminals.output, farAsked, null)
  const far = useMemo(
    () => farPage && (farPage.more ? [] : tailOf(farPage.chunks, farSeq, lineCount)),
    [farPage, farSeq, lineCount],
  )
  const tail = isTyped ? far : near

  // While the next chunks load, or hold no whole line, the last lines stay.
  const last = useRef<{ terminalId: typeof terminalId; tail: string[] }>(undefined)
  const kept = terminal && last.current?.terminalId === terminalId ? last.current?.tail : undefined
  const shown = page === null ? undefined : tail?.length ? tail : (kept ?? tail ?? undefined)
  useEffect(() => {
    if (shown) last.current = { terminalId, tail: shown }
  }, [terminalId, shown])

  return { terminal, tail: shown }
}

function isSmall({ data }: { data: string }): boolean {
  return data.length <= TYPED_CHUNK_LENGTH
}

/** Moves in steps, so that a preview doesn't subscribe anew with every chunk. */
function tailStart(outputSeq: number, step = TAIL_CHUNKS): number {
  return Math.max(0, Math.floor(outputSeq / step - 1) * step)
}

function tailOf(chunks: readonly { data: string }[], afterSeq: number, lineCount: number): string[] {
  const text = chunks.map(({ data }) => data).join('')
  // A reading that begins in the middle may begin inside a line, or inside an escape sequence.
  return outputTail([afterSeq > 0 ? text.replace(/^[^\n]*/, '') : text], lineCount)
}
