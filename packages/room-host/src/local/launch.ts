import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { dirname } from 'node:path'
import { ownProgram } from '@varlo/protocol/node/forkHidden'
import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { RoomError } from '../RoomError'

/** How `varlo-room start` ends when the data folder is another room's. */
export const EXIT_ALREADY_RUNNING = 3
/** Has `varlo-room start` make no new room. */
export const ONLY_EXISTING = '--existing'

export interface Launch {
  args?: string[]
  env?: NodeJS.ProcessEnv
  /** A room that is tied to this process ends with it. */
  isTied?: boolean
}

/** Runs `varlo-room start` in a process group of its own, and resolves when the room is ready. */
export function launchRoom(dataFolder: string, { args = [], env, isTied }: Launch = {}): Promise<ChildProcess> {
  const program = roomProgram()
  const child = spawn(ownProgram(), [program, 'start', '--data', dataFolder, ...args], {
    // Under Electron, that is the app itself.
    env: { ...process.env, [SCRIPT_MODE]: '1', ...env },
    cwd: existsSync(homedir()) ? homedir() : dirname(program),
    stdio: ['ignore', 'pipe', 'pipe', isTied ? 'ipc' : 'ignore'],
    detached: true,
    windowsHide: true,
  })
  let complaint = ''
  child.stderr?.on('data', (chunk) => {
    complaint += chunk
  })
  return new Promise((resolve, reject) => {
    child.stdout?.once('data', () => {
      child.stdout?.destroy()
      child.stderr?.destroy()
      if (!isTied) child.unref()
      resolve(child)
    })
    child.once('error', (cause) => reject(new RoomError('not_started', `The room didn't start: ${cause.message}.`)))
    child.once('close', (exitCode) => {
      const code = exitCode === EXIT_ALREADY_RUNNING ? 'already_running' : 'not_started'
      reject(
        new RoomError(code, complaint.trim() || 'The room ended as it started: try `npx varlo-room start` to see why.'),
      )
    })
  })
}

// This module is bundled into other programs, so its own place says nothing of where the room's program is.
export function roomProgram(): string {
  try {
    return createRequire(import.meta.url).resolve('@varlo/room-host/program')
  } catch (cause) {
    throw new RoomError('not_started', "The room's program isn't built: run `npm run build`.", { cause })
  }
}
