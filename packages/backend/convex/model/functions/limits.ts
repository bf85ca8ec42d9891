import { wellFormed } from '@varlo/protocol'
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { refuse } from './refuse'

// Those of a hosted deployment, which fails a call beyond them as a fault.
const MAX_LEVELS = 60
const MAX_ELEMENTS = 8_192
const MAX_FIELDS = 1_024

/** For any value from outside, before anything walks or stores it. */
export function requireWithinLimits(value: unknown, levelsLeft = MAX_LEVELS): void {
  if (typeof value === 'string' && wellFormed(value) !== value) refuse('invalid', 'A text holds half a character.')
  if (!Array.isArray(value) && !isRecord(value)) return
  if (levelsLeft === 0) refuse('invalid', 'These arguments are nested too deeply.')
  const items = Object.values(value)
  if (Array.isArray(value) && items.length > MAX_ELEMENTS)
    refuse('too_large', `A list holds up to ${MAX_ELEMENTS} items.`)
  if (isRecord(value) && items.length > MAX_FIELDS) refuse('too_large', `An object holds up to ${MAX_FIELDS} fields.`)
  for (const item of items) requireWithinLimits(item, levelsLeft - 1)
}

/**
 * Some wrong arguments only the database can tell. They are refused by a throw, also for a caller who accepts refusals
 * as values: only that undoes what was written before.
 */
export function refuseWhatTheDatabaseDid(error: unknown): never {
  const message = messageOf(error)
  // By this word the Convex client knows to start its list again.
  if (/InvalidCursor|parse cursor/.test(message)) {
    refuse('invalid', "That cursor isn't one of this list (InvalidCursor). Pass the one of the page before, or null.")
  }
  if (/(document|value) is too large/i.test(message)) refuse('too_large', 'That is more than the room can store.')
  throw error
}
