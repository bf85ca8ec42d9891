const AT_LATEST_MS = 2000

/** For the libraries that report: they are large, and the window's first drawing must not wait for them. */
export function whenIdle(): Promise<unknown> {
  return new Promise((resolve) => requestIdleCallback(resolve, { timeout: AT_LATEST_MS }))
}
