import type { TerminalOutputPage } from '../../../lib/records'
import type { TerminalLink } from './terminalLink'

// A hidden window parses slowly, and the emulator throws once too much waits for it.
export const UNPARSED_CHARS_MAX = 2 * 1024 * 1024

export type Write = (data: string, isHistory: boolean, onParsed: () => void) => void

/** Writes a terminal's output from its start, page after page and then live. Gives the function that ends it. */
export function followOutput(link: Pick<TerminalLink, 'watchOutput'>, write: Write): () => void {
  let writtenSeq = 0
  let historySeq: number | undefined
  let unparsedChars = 0
  let isEnded = false
  let stopWatching: (() => void) | undefined

  function watchIfReady() {
    if (!isEnded && unparsedChars <= UNPARSED_CHARS_MAX) stopWatching ??= link.watchOutput(writtenSeq, take)
  }

  function take(page: TerminalOutputPage) {
    historySeq ??= page.outputSeq
    const fresh = page.chunks.filter(({ seq }) => seq > writtenSeq)
    const newest = fresh.at(-1)
    if (!newest) return
    stopWatching?.()
    stopWatching = undefined
    writtenSeq = newest.seq
    for (const { data } of fresh) unparsedChars += data.length
    watchIfReady()
    for (const { seq, data } of fresh) write(data, seq <= historySeq, () => parsed(data))
  }

  function parsed(data: string) {
    unparsedChars -= data.length
    watchIfReady()
  }

  watchIfReady()
  return () => {
    isEnded = true
    stopWatching?.()
  }
}
