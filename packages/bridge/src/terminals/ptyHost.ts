import { type IPty, spawn } from '@lydell/node-pty'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { ensureSpawnHelper } from './spawnHelper'
import type { TerminalHost, TerminalProcess } from './types'
import { unixDevice, withoutOtherDevices } from './unixDevice'
import { fixWindowsKill } from './windowsConsole'
import { WindowsKills } from './windowsKills'

// Well within the 200 ms that the library leaves for reading after an exit.
const EXIT_POLL_MS = 25

const IS_WINDOWS = process.platform === 'win32'

const windowsKills = new WindowsKills()
if (IS_WINDOWS) fixWindowsKill()

export const ptyHost: TerminalHost = {
  spawn(file, args, options) {
    ensureSpawnHelper()
    const pty = spawn(...withoutOtherDevices(file, args, options.env), options)
    if (!IS_WINDOWS) return { ...libraryProcess(pty), ...unixDevice(pty) }
    const kill = windowsKills.killerOf(pty)
    return { ...libraryProcess(pty), kill, killNow: kill }
  },
  get isIdle() {
    return windowsKills.isIdle
  },
  whenIdle: () => windowsKills.whenIdle(),
}

function libraryProcess(pty: IPty): Omit<TerminalProcess, 'kill'> {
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
