/**
 * The library's exit threads change its list of terminals without a lock, while starts, resizes and kills read it.
 * So each exit that the bridge causes has the gate to itself, and the others wait until it is idle.
 */
export class PtyGate {
  private readonly waiting: (() => Promise<void>)[] = []
  private readonly heldBack: (() => void)[] = []
  private running: Promise<void> | undefined

  get busy(): boolean {
    return this.running !== undefined
  }

  async idle(): Promise<void> {
    while (this.running) await this.running
  }

  /** `done` never fails. `promote` moves the task ahead of those that wait, never of the one that runs. */
  enter(task: () => unknown): { done: Promise<void>; promote(): void } {
    let entry = async () => {}
    const done = new Promise<void>((resolve) => {
      entry = () =>
        Promise.resolve()
          .then(task)
          .then(
            () => resolve(),
            () => resolve(),
          )
    })
    this.waiting.push(entry)
    this.running ??= this.runAll()
    const promote = () => {
      const place = this.waiting.indexOf(entry)
      if (place > 0) this.waiting.unshift(...this.waiting.splice(place, 1))
    }
    return { done, promote }
  }

  /** Runs `work` at once, or after those that came before it as soon as the gate is idle. It must not throw. */
  outside(work: () => void): void {
    if (this.busy) this.heldBack.push(work)
    else work()
  }

  private async runAll(): Promise<void> {
    await new Promise((resolve) => setImmediate(resolve))
    for (let entry = this.waiting.shift(); entry; entry = this.waiting.shift()) await entry()
    this.running = undefined
    for (const work of this.heldBack.splice(0)) work()
  }
}
