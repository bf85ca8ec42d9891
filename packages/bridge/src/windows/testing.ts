import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { onTestFinished } from 'vitest'
import { libraryTerminal } from '../../../../stand-ins/windows/libraryTerminal'
import { MadeUpWindows } from '../../../../stand-ins/windows/testing'
import type { Environment } from '../platform'
import { temporaryFolder } from '../testing/temporaryFolder'
import { Holder } from './holder'
import type { TerminalEntry } from './shellRecord'
import { windowsHost } from './windowsHost'

/** A bridge's terminal host on a made-up Windows. Its clean-up's waits are noted in `waits`, and take 5 ms. */
export function bridgeOnWindows({
  windows = new MadeUpWindows(),
  folder = temporaryFolder(),
  requestMs = 20_000,
} = {}) {
  const bridge = windows.run('bridge')
  const holderOf = (kind: 'shell' | 'console') =>
    new Holder(
      () => windows.startHolder(kind),
      (pid) => process.kill(pid, 'SIGKILL'),
      kind === 'shell' ? requestMs : 20_000,
    )
  const holder = holderOf('shell')
  const spawned: (ReturnType<typeof libraryTerminal> & { env: Environment })[] = []
  const waits: number[] = []
  let isOver = false
  onTestFinished(() => {
    isOver = true
  })
  const host = windowsHost({
    holder,
    consoleHolder: holderOf('console'),
    bridgePid: bridge.pid,
    spawn(_file, _args, { env }) {
      const made = { ...libraryTerminal(windows, bridge), env }
      spawned.push(made)
      return made.pty
    },
    sleep(ms) {
      waits.push(ms)
      return isOver ? new Promise(() => {}) : sleep(5)
    },
  })
  host.consoleCleanup.recordIn(folder)

  function start(env: Environment = {}) {
    const terminal = host.spawn('cmd.exe', [], { name: 'xterm', cols: 80, rows: 24, cwd: '.', env })
    return { terminal, ...(spawned.at(-1) as (typeof spawned)[number]) }
  }

  function recorded(): TerminalEntry[] {
    const own = existsSync(folder) && readdirSync(folder).find((name) => name.includes(`.${bridge.pid}-`))
    return own ? JSON.parse(readFileSync(join(folder, own), 'utf8')).terminals : []
  }

  return { windows, folder, bridge, host, holder, waits, start, recorded }
}
