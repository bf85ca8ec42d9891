import { appendFileSync } from 'node:fs'

/** Keeps an entry in the file, when one is named, and shows a text on the screen, when one is given. */
export function note(file, entry, shown) {
  if (file) appendFileSync(file, `${JSON.stringify({ ...entry, at: Date.now() })}\n`)
  if (shown) console.log(shown.trimEnd())
}
