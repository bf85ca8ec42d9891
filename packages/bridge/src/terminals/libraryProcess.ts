import type { IPty } from '@lydell/node-pty'
import { isRunning } from '@varlo/protocol/node/isRunning'
import type { TerminalProcess } from './types'

// Well within the 200 ms that the library leaves for reading after an exit.
const EXIT_POLL_MS = 25

/** What is the same on every system. */
export function libraryProcess(pty: IPty): Omit<TerminalProcess, 'kill'> {
  let exitPoll: NodeJS.Timeout | undefined
  const resume = () => {
    clearInterval(exitPoll)
    exitPoll = undefined
    pty.resume()
  }
  return {
    write: (data) => pty.write(data),
    resize(cols, rows) {
      try {
        pty.resize(cols, rows)
      } catch {
        // The program has just ended, and its exit is on its way.
      }
    },
    onData: (listener) => void pty.onData(listener),
    onExit: (listener) => void pty.onExit(listener),
    pause() {
      pty.pause()
      exitPoll ??= setInterval(() => isRunning(pty.pid) || resume(), EXIT_POLL_MS).unref()
    },
    resume,
  }
}
