// An answer may take as long as an ocean is wide. More at once would only make what someone waits for wait behind them.
const BULK_AT_ONCE = 4

type Task = { isPressing: boolean; work(): Promise<void>; settle(work: Promise<void>): void }
type Line = { tasks: Task[]; isBusy: boolean }

/**
 * Work on one subject is done in order, and that on others beside it. What someone waits for never waits for other
 * subjects' bulk work, and takes along what stands before it in its own line.
 */
export class Lines {
  private readonly lines = new Map<string, Line>()
  private readonly unsettled = new Set<Promise<void>>()
  private bulkUnderWay = 0

  run(subject: string, isPressing: boolean, work: () => Promise<void>): Promise<void> {
    const line = this.lines.get(subject) ?? { tasks: [], isBusy: false }
    this.lines.set(subject, line)
    const result = new Promise<void>((settle) => line.tasks.push({ isPressing, work, settle }))
    this.unsettled.add(result)
    const forget = () => void this.unsettled.delete(result)
    result.then(forget, forget)
    this.begin()
    return result
  }

  /** Settles when all that stands in line now is over, and never fails. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.unsettled)
  }

  private begin(): void {
    for (const [subject, line] of this.lines) {
      if (line.isBusy) continue
      const isBulk = !line.tasks.some(({ isPressing }) => isPressing)
      if (!isBulk || this.bulkUnderWay < BULK_AT_ONCE) void this.work(subject, line, isBulk)
    }
  }

  private async work(subject: string, line: Line, isBulk: boolean): Promise<void> {
    const task = line.tasks.shift()
    if (!task) return
    line.isBusy = true
    if (isBulk) this.bulkUnderWay++
    const work = task.work()
    task.settle(work)
    await work.catch(() => {})
    line.isBusy = false
    if (isBulk) this.bulkUnderWay--
    // Behind the others, so that each gets its turn.
    this.lines.delete(subject)
    if (line.tasks.length > 0) this.lines.set(subject, line)
    this.begin()
  }
}
