import { execFile } from 'node:child_process'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024

/** What a program printed, trimmed; nothing when it is missing, fails or takes too long. */
export function programOutput(program: string, args: string[], timeoutMs: number): Promise<string | undefined> {
  return new Promise((resolve) => {
    const options = { timeout: timeoutMs, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true }
    const child = execFile(program, args, options, (error, stdout) => resolve(error ? undefined : stdout.trim()))
    child.stdin?.end()
  })
}
