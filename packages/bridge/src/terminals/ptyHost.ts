import { type IPty, spawn } from '@lydell/node-pty'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { ensureSpawnHelper } from './spawnHelper'
import type { TerminalHost, TerminalProcess } from './types'
import { unixDevice } from './unixDevice'

// Well within the 200 ms that the library leaves for reading after an exit.
const EXIT_POLL_MS = 25

export const ptyHost: TerminalHost = {
  spawn(file, args, options) {
    ensureSpawnHelper()
    const pty = spawn(file, args, options)
    return { ...libraryProcess(pty), ...(process.platform !== 'win32' && unixDevice(pty)) }
  },
}

function libraryProcess(pty: IPty): TerminalProcess {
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
    // Windows has no signals, and the library throws when it is given one there.
    kill: (signal) => pty.kill(process.platform === 'win32' ? undefined : signal),
  }
}
