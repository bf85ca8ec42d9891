import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'

export function digest(text) {
  return createHash('sha256').update(text).digest('hex')
}

/** Does the work unless `stampFile` says that it was last done for this very `stamp`. */
export async function unlessStamped(stampFile, stamp, work) {
  if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === stamp) return
  await work()
  writeFileSync(stampFile, stamp)
}
