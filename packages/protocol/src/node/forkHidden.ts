import { type ChildProcess, type ForkOptions, fork } from 'node:child_process'

/** A program without a console, such as the room, would open a window on Windows for each script that it runs. */
export function forkHidden(script: string, args: string[], options: ForkOptions): ChildProcess {
  // Node hands it on, though its types don't know it.
  const hidden = { ...options, windowsHide: true }
  return fork(script, args, hidden)
}
