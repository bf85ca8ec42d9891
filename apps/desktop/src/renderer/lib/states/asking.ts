import { isStopPending } from '../work/work'
import type { WordedRun } from './runWords'

/** A run that is being stopped waits for nobody. */
export function isWaiting(run: WordedRun): boolean {
  return run.state === 'waiting' && !isStopPending(run)
}

/** For a line under the run's name: "Codex wants to edit" becomes "Wants to edit". */
export function withoutName(line: string, name: string): string {
  const prefix = `${name} `
  if (line.slice(0, prefix.length).toLowerCase() !== prefix.toLowerCase()) return line
  const rest = line.slice(prefix.length)
  return rest.charAt(0).toUpperCase() + rest.slice(1)
}

/** A prompt's words around its command. From the end, where that stands: "ls" may also be part of a word before it. */
export function withoutAction(text: string, action: string): string {
  const start = text.lastIndexOf(action)
  return (start < 0 ? text : text.slice(0, start) + text.slice(start + action.length)).trim()
}
