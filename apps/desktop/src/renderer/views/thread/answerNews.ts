import { byOrder } from '@varlo/protocol/threadItems'
import type { ShownThreadItem } from '../../lib/room/records'

type Item = Pick<ShownThreadItem, 'itemId' | 'order' | 'at' | 'role' | 'text' | 'streaming'>

// The machine sends what happened while nobody watched once the thread is open.
const CATCH_UP_MS = 5000

/** Tells which answers the agent has finished while someone has its thread open. */
export class AnswerNews {
  /** By id, as much as was there when it was last seen unfinished. */
  private readonly unfinished = new Map<string, string>()
  private readonly growing = new Set<string>()
  private readonly finished = new Set<string>()
  private newestAtFirst: number | undefined

  constructor(private readonly openedAt: number) {}

  /** `items` are all that is loaded. The news are those since the last time, oldest first. */
  take<Shown extends Item>(items: readonly Shown[], now: number): Shown[] {
    if (items.length === 0) return []
    this.newestAtFirst ??= Math.max(...items.map(({ order }) => order))
    const answers = items.filter(({ role }) => role === 'assistant')
    for (const { itemId, text = '' } of answers.filter(({ streaming }) => streaming)) {
      if ((this.unfinished.get(itemId) ?? text) !== text) this.growing.add(itemId)
      this.unfinished.set(itemId, text)
    }
    const finished = answers.filter(({ itemId, streaming }) => !streaming && !this.finished.has(itemId))
    for (const { itemId } of finished) this.finished.add(itemId)
    return finished.filter((item) => item.text && this.isNews(item, now)).sort(byOrder)
  }

  private isNews({ itemId, order, at = this.openedAt }: Item, now: number): boolean {
    if (this.growing.has(itemId)) return true
    if (now < this.openedAt + CATCH_UP_MS && at < this.openedAt) return false
    return this.unfinished.has(itemId) || order > (this.newestAtFirst ?? order)
  }
}
