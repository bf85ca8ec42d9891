import { execFile } from 'node:child_process'
import { resolveExecutable } from '@varlo/bridge/platform/executables'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024

/** What a program printed, trimmed; nothing when it is missing, fails or takes too long. */
export function programOutput(program: string, args: string[], timeoutMs: number): Promise<string | undefined> {
  return new Promise((resolve) => {
    // By its bare name, Windows would also run one that lies in the repository in which an agent works.
    const file = resolveExecutable(program)
    if (!file) return resolve(undefined)
    const options = { timeout: timeoutMs, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true }
    const child = execFile(file, args, options, (error, stdout) => resolve(error ? undefined : stdout.trim()))
    child.stdin?.end()
  })
}
