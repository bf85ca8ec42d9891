/** A start that fails ends with one sentence that says what to do. */
export function reportFailure(error: unknown): void {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
