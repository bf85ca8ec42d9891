import { type EventOccurrence, MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { isCliSignInToken, type ZozuClient } from '../client/zozuClient'
import { positionOf } from './cursors'

const PATIENCE_MS = 5000

/** Lets the writers know that an agent has heard these. It is what the room makes of reading just them. */
export async function noteHeard(client: ZozuClient, events: EventOccurrence[]): Promise<void> {
  if (isCliSignInToken(client.key)) return
  const numbers = events.filter(({ name }) => name === MESSAGE_EVENT).map(positionOf)
  while (numbers.length > 0) {
    const [first = 0] = numbers
    const gap = numbers.findIndex((number, index) => number !== first + index)
    const { length } = numbers.splice(0, gap < 0 ? numbers.length : gap)
    const asked = { includeWork: true, after: first - 1, limit: length }
    // A note that fails must not hold back what was heard.
    await client.call('messages.addressed', asked, AbortSignal.timeout(PATIENCE_MS)).catch(() => {})
  }
}
