export const OPEN_TIMEOUT_MS = 30_000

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
