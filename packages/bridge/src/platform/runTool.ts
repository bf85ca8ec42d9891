import type { Environment } from './environment'
import { spawnExecutable } from './spawnExecutable'

const STDERR_LENGTH_MAX = 4096

export type ToolBounds = { timeoutMs: number; maxBytes: number; cwd?: string; env?: Environment }

export type ToolOutcome =
  | { end: 'timed_out' | 'too_much' }
  | { end: 'exited'; code: number | null; signal: string | null; stdout: string; stderr: string }

/** Runs a tool once, within bounds, and leaves nothing of it behind. Fails only when the tool can't be started. */
export async function runTool(executable: string, args: string[], bounds: ToolBounds): Promise<ToolOutcome> {
  const { timeoutMs, maxBytes, cwd, env } = bounds
  const child = spawnExecutable(executable, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] })
  const chunks: Buffer[] = []
  let bytes = 0
  let stderr = ''
  let timer: NodeJS.Timeout | undefined
  return new Promise<ToolOutcome>((resolve, reject) => {
    timer = setTimeout(resolve, timeoutMs, { end: 'timed_out' })
    child.stdout?.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > maxBytes) resolve({ end: 'too_much' })
      else chunks.push(chunk)
    })
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      if (stderr.length < STDERR_LENGTH_MAX) stderr += text
    })
    child.on('error', reject)
    child.on('close', (code, signal) => {
      resolve({ end: 'exited', code, signal, stdout: Buffer.concat(chunks).toString(), stderr: stderr.trim() })
    })
  }).finally(() => {
    clearTimeout(timer)
    child.stdout?.destroy()
    child.stderr?.destroy()
    child.kill()
  })
}
