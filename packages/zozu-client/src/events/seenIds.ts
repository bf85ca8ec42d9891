const DEFAULT_MAX_SEEN_IDS = 4096

const LEAST_BOUND = 16

/** The ids of the events handled last, oldest first. */
export class SeenIds {
  readonly #ids = new Set<string>()
  readonly #bound: number

  /** Whatever is no id is passed over, so that a list from a file can be given as it is. */
  constructor(ids: unknown = [], bound = DEFAULT_MAX_SEEN_IDS) {
    this.#bound = Math.max(Math.floor(bound), LEAST_BOUND)
    for (const id of Array.isArray(ids) ? ids : []) if (typeof id === 'string') this.add(id)
  }

  has(id: string): boolean {
    return this.#ids.has(id)
  }

  add(id: string): void {
    if (!id) return
    this.#ids.delete(id)
    this.#ids.add(id)
    if (this.#ids.size <= this.#bound) return
    const [oldest = ''] = this.#ids
    this.#ids.delete(oldest)
  }

  list(): string[] {
    return [...this.#ids]
  }
}
