import type { Counters } from './format'

/** Edits or reactions that the bridge made on the board, counted until the board reports them back. */
export class SelfWrites {
  readonly counts: Map<string, number>
  /** Keys whose latest request got no clear answer: only its echo tells that it arrived. */
  readonly ambiguous: Set<string>

  constructor(counts: Counters = [], ambiguous: string[] = []) {
    this.counts = new Map(counts.map(([key, count]) => [key, count]))
    this.ambiguous = new Set(ambiguous)
  }

  /** Before the request. Answers what takes the announcement back when the board surely didn't act. */
  announce(key: string): () => void {
    // A repeat stands in for the request before it, whose echo may still come whatever happens to this one.
    if (this.ambiguous.has(key)) return () => {}
    this.#add(key, 1)
    this.ambiguous.add(key)
    return () => {
      this.ambiguous.delete(key)
      this.#add(key, -1)
    }
  }

  confirm(key: string): void {
    this.ambiguous.delete(key)
  }

  expects(key: string): boolean {
    return this.counts.has(key)
  }

  /** Whether a write to this message is sure to be reported yet. */
  awaitsAnyFor(boardMessageId: string): boolean {
    return [...this.counts.keys()].some((key) => key.startsWith(`${boardMessageId}|`) && !this.ambiguous.has(key))
  }

  /** Takes one echo, and answers whether it is news: that of the request without an answer, which was the last. */
  consume(key: string): boolean {
    this.#add(key, -1)
    return !this.counts.has(key) && this.ambiguous.delete(key)
  }

  #add(key: string, step: number): void {
    const count = (this.counts.get(key) ?? 0) + step
    if (count > 0) this.counts.set(key, count)
    else this.counts.delete(key)
  }
}
