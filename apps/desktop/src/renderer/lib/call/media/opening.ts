export const OPEN_TIMEOUT_MS = 30_000

/** Runs tasks one after another. Each kind of each media room has its own, so a device that hangs holds up no other. */
export class Lane {
  private last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = this.last.then(task)
    this.last = result.catch(() => {})
    return result
  }
}

/** What opens after the time is up is stopped. */
export function bounded<Opened>(what: string, opening: Promise<Opened>, stop: (late: Opened) => void): Promise<Opened> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error(`The ${what} didn't open within ${OPEN_TIMEOUT_MS / 1000} seconds.`))
      opening.then(stop, () => {})
    }, OPEN_TIMEOUT_MS)
    opening.finally(() => clearTimeout(timer)).then(resolve, reject)
  })
}
