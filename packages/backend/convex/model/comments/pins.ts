/*
 * Decides whether a comment's pin suits its file. `requirePin` checks the kind against the file's
 * format, then the values through `pinProblem`, and only for a text pin reads the document to look
 * for the quote.
 */
import type { QueryCtx } from '../../_generated/server'
import { comparable } from '../../lib/comparable'
import { MAX_CONTEXT_LENGTH, MAX_QUOTE_LENGTH } from '../../lib/fileRules'
import { visibleText } from '../../lib/visibleText'
import type { FileFormat, FileRow } from '../files/files'
import { findText } from '../files/lastSave'
import { refuse } from '../functions/refuse'
import type { CommentPin } from './tables'

const OWN_PIN: Record<FileFormat, CommentPin['kind']> = {
  markdown: 'text',
  pdf: 'page',
  image: 'spot',
  canvas: 'point',
  html: 'file',
}

export async function requirePin(ctx: QueryCtx, file: FileRow, pin: CommentPin): Promise<void> {
  // Any file also takes a pin on the whole file. For `html` both entries are the same, and the set
  // keeps the message from naming it twice.
  const kinds = new Set([OWN_PIN[file.format], 'file'])
  if (!kinds.has(pin.kind)) refuse('invalid', `Pass a pin of the kind ${[...kinds].join(' or ')} for ${file.name}.`)
  const problem = pinProblem(pin)
  if (problem) refuse('invalid', problem)
  if (pin.kind !== 'text') return
  // Quote and document both go through `comparable` before the search. A file without saved text
  // is searched as an empty string.
  const shown = comparable(visibleText((await findText(ctx, file._id))?.content ?? ''))
  if (!shown.includes(comparable(pin.quote))) refuse('invalid', "That passage isn't in the document.")
}

function pinProblem(pin: CommentPin): string | false {
  if (pin.kind === 'file') return false
  if (pin.kind === 'text') {
    const { quote, prefix = '', suffix = '' } = pin
    const fits =
      quote.trim() && quote.length <= MAX_QUOTE_LENGTH && Math.max(prefix.length, suffix.length) <= MAX_CONTEXT_LENGTH
    return (
      !fits && `A quote has 1 to ${MAX_QUOTE_LENGTH} characters, its prefix and suffix at most ${MAX_CONTEXT_LENGTH}.`
    )
  }
  // The kinds left here all have x and y. Fractions include both ends: 0 and 1 pass, 1.2 and NaN
  // don't.
  const place = [pin.x, pin.y]
  if (pin.kind === 'point') return !place.every(Number.isSafeInteger) && 'Pass x and y as whole numbers.'
  if (pin.kind === 'page' && !(Number.isSafeInteger(pin.page) && pin.page >= 1)) return 'Pages are counted from 1.'
  return !place.every((fraction) => fraction >= 0 && fraction <= 1) && 'Pass x and y as fractions from 0 to 1.'
}
