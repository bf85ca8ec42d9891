import { type EventOccurrence, MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { isCliSignInToken, type ZozuClient } from '../client/zozuClient'
import { positionOf } from './cursors'
import { vAlerts } from './occurrences'
import { ALERTS_PER_PAGE } from './poll'

const PATIENCE_MS = 5000

/** Lets the writers know that an agent has heard these. It is what the room makes of reading just them. */
export async function noteHeard(client: ZozuClient, events: EventOccurrence[]): Promise<void> {
  if (isCliSignInToken(client.key)) return
  const numbers = events.filter(({ name }) => name === MESSAGE_EVENT).map(positionOf)
  const signal = AbortSignal.timeout(PATIENCE_MS)
  while (numbers.length > 0) {
    const asked = { includeWork: true, after: (numbers[0] ?? 0) - 1 }
    const { length } = numbers.splice(0, await countTogether(client, numbers, asked, signal))
    // A note that fails must not hold back what was heard.
    await client.call('messages.addressed', { ...asked, limit: length }, signal).catch(() => {})
  }
}

/** How many of the first ones can be read at once, since nothing that was left out lies between them. */
async function countTogether(client: ZozuClient, numbers: number[], asked: object, signal: AbortSignal) {
  if (numbers.length === 1) return 1
  const choice = { ...asked, limit: ALERTS_PER_PAGE }
  const alerts = await client.look('messages.addressed', choice, vAlerts, signal).catch(() => [])
  const end = numbers.findIndex((number, index) => alerts[index]?.seq !== number)
  return Math.max(end < 0 ? numbers.length : end, 1)
}

/** The same for a stream, which goes on meanwhile: what it brings during one note is noted together by the next. */
export class HeardNotes {
  private readonly waiting: EventOccurrence[] = []
  private noting = Promise.resolve()

  constructor(private readonly client: ZozuClient) {}

  add(event: EventOccurrence): void {
    this.waiting.push(event)
    this.noting = this.noting.then(() => noteHeard(this.client, this.waiting.splice(0)))
  }

  settled(): Promise<void> {
    return this.noting
  }
}
