import { isRecord } from '@varlo/protocol/isRecord'
import { LEVELS, type Log, MESSAGE_LIMIT } from '../../shared/logRules'
import { MAX_FIELDS } from './logLine'

const RENDERER_LINES_PER_SECOND = 50
const SCOPE_LIMIT = 40

/** Takes the window's log lines, only so many that a loop there can't fill the disk. */
export function windowLineTaker(log: Log): (level: unknown, scope: unknown, message: unknown, fields: unknown) => void {
  let second = 0
  let counted = 0

  function hasRoom(): boolean {
    const now = Math.floor(Date.now() / 1000)
    if (now !== second) {
      const dropped = counted - RENDERER_LINES_PER_SECOND
      if (dropped > 0) log.warn('log', 'dropped renderer lines', { count: dropped })
      second = now
      counted = 0
    }
    return ++counted <= RENDERER_LINES_PER_SECOND
  }

  return (givenLevel, scope, message, fields) => {
    const level = LEVELS.find((known) => known === givenLevel)
    if (!level || typeof scope !== 'string' || typeof message !== 'string' || !hasRoom()) return
    // One more than a line holds, so that the line still says that some were dropped.
    const kept = isRecord(fields) ? Object.fromEntries(Object.entries(fields).slice(0, MAX_FIELDS + 1)) : {}
    log[level](`renderer:${scope.slice(0, SCOPE_LIMIT)}`, message.slice(0, MESSAGE_LIMIT), kept)
  }
}
