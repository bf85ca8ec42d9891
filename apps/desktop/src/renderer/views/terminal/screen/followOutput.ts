import type { TerminalOutputPage } from '../../../lib/room/records'
import type { TerminalLink } from './terminalLink'

// A hidden window parses slowly, and the emulator throws once too much waits for it.
export const UNPARSED_CHARS_MAX = 2 * 1024 * 1024
const REPEATED_CHUNKS_MAX = 16
const REPEATED_CHARS_MAX = 2000

export type OutputChunk = TerminalOutputPage['chunks'][number]

export interface OutputReader {
  write(chunk: OutputChunk, isHistory: boolean, onParsed: () => void): void
  /** Told once, when all that was there at the start has been parsed. */
  onReplayed(): void
}

/**
 * To ask for what comes after a page is a query of its own. That costs more than to be sent a few small chunks again, as
 * the echoes of typed keys are.
 */
export function isWorthMovingOn(chunks: readonly { data: string }[]): boolean {
  return chunks.length >= REPEATED_CHUNKS_MAX || chunks.map(({ data }) => data).join('').length > REPEATED_CHARS_MAX
}

/** Writes a terminal's output from its start, page after page and then live. Gives the function that ends it. */
export function followOutput(link: Pick<TerminalLink, 'watchOutput' | 'openAnew'>, reader: OutputReader): () => void {
  let writtenSeq = 0
  let historySeq: number | undefined
  let unparsedChars = 0
  let isReplaying = true
  let isEnded = false
  let stopWatching: (() => void) | undefined

  function watchIfReady() {
    if (!isEnded && unparsedChars <= UNPARSED_CHARS_MAX) stopWatching ??= link.watchOutput(writtenSeq, take)
  }

  function take(page: TerminalOutputPage) {
    if (page.outputSeq < writtenSeq) return link.openAnew()
    if (isReplaying && writtenSeq === 0 && page.chunks.length === 0) endReplay()
    historySeq ??= page.outputSeq
    const fresh = page.chunks.filter(({ seq }) => seq > writtenSeq)
    const newest = fresh.at(-1)
    if (!newest) return
    writtenSeq = newest.seq
    if (isWorthMovingOn(page.chunks)) {
      stopWatching?.()
      stopWatching = undefined
    }
    for (const { data } of fresh) unparsedChars += data.length
    watchIfReady()
    for (const chunk of fresh) reader.write(chunk, chunk.seq <= historySeq, () => parsed(chunk))
  }

  function parsed({ seq, data }: OutputChunk) {
    if (isReplaying && seq >= (historySeq ?? 0)) endReplay()
    unparsedChars -= data.length
    watchIfReady()
  }

  function endReplay() {
    isReplaying = false
    reader.onReplayed()
  }

  watchIfReady()
  return () => {
    isEnded = true
    stopWatching?.()
  }
}
