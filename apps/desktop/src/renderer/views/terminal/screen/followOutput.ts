import type { TerminalOutputPage } from '../../../lib/room/records'
import type { TerminalLink } from './terminalLink'

// A hidden window parses slowly, and the emulator throws once too much waits for it.
export const UNPARSED_CHARS_MAX = 2 * 1024 * 1024

export interface OutputReader {
  write(data: string, isHistory: boolean, onParsed: () => void): void
  /** Told once, when all that was there at the start has been parsed. */
  onReplayed(): void
}

/** Writes a terminal's output from its start, page after page and then live. Gives the function that ends it. */
export function followOutput(link: Pick<TerminalLink, 'watchOutput'>, reader: OutputReader): () => void {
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
    if (isReplaying && writtenSeq === 0 && page.chunks.length === 0) endReplay()
    historySeq ??= page.outputSeq
    const fresh = page.chunks.filter(({ seq }) => seq > writtenSeq)
    const newest = fresh.at(-1)
    if (!newest) return
    stopWatching?.()
    stopWatching = undefined
    writtenSeq = newest.seq
    for (const { data } of fresh) unparsedChars += data.length
    watchIfReady()
    for (const { seq, data } of fresh) reader.write(data, seq <= historySeq, () => parsed(seq, data))
  }

  function parsed(seq: number, data: string) {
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
