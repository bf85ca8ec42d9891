/*
 * Runs a program in a pseudoterminal inside a Vud tab and stands between the two, with a link to
 * the bridge at its side. Output goes to the tab, to the replay buffer and, while streaming, to
 * the bridge. Keys come from the tab, and input from the bridge. A run with a `terminalId` needs
 * the bridge: it doesn't start without one and is hung up when the link is lost. Any other tab
 * starts at once, keeps trying to connect, and streams only after the bridge asks for it.
 */
import { spawnSync } from 'node:child_process'
import { SCRIPT_MODE } from '@varlo/protocol/node/scriptMode'
import { type Environment, type ShellChoice, terminalShell, WHOLE_HISTORY } from '../platform'
import { ptyHost } from '../terminals/ptyHost'
import type { TerminalProcess } from '../terminals/types'
import { BridgeLink } from './bridgeLink'
import { Replay } from './replay'

/** A tab may have been opened from one of the bridge's terminals, and its program must not pass for that one. */
export const NOT_INHERITED = ['VARLO_TERMINAL_REF', 'VARLO_TERMINAL_SECRET', 'VARLO_BRIDGE_SOCKET', SCRIPT_MODE]

const TERM = 'xterm-256color'
const REDRAW_MS = 50

export type HostOptions = {
  socketPath: string
  /** Only for a run that the room started, which needs its bridge and ends with it. */
  terminalId?: string
  command?: string
  userShell: boolean
  noColor: boolean
}

/** Runs inside a Vud tab, between the tab and its program. Gives the program's exit code. */
export async function runVudHost(options: HostOptions): Promise<number> {
  const { VUD_SESSION: session, VUD_BLOCK: block } = process.env
  if (process.platform === 'win32') throw new Error('Vud tabs are shared on macOS and Linux only.')
  if (!session || !block) {
    throw new Error("vud-host runs inside a Vud tab, and VUD_SESSION and VUD_BLOCK aren't set here.")
  }
  if (!process.stdout.isTTY) throw new Error('vud-host runs in a terminal tab.')
  return new VudHost(options, { session, block }).run()
}

class VudHost {
  private readonly replay = new Replay()
  private readonly link: BridgeLink
  private readonly env: Environment
  private readonly shell: ShellChoice
  /** Absent before its start and after its exit. */
  private program: TerminalProcess | undefined
  /**
   * A run of the room streams from its first byte. Other tabs wait for a `stream` message.
   */
  private isStreaming: boolean
  /**
   * Set before the program is hung up, so that nothing more is written to the tab and the exit
   * report says `closed`.
   */
  private isTabClosed = false

  constructor(
    private readonly options: HostOptions,
    tab: { session: string; block: string },
  ) {
    const { socketPath, terminalId, command, userShell, noColor } = options
    this.env = programEnvironment(noColor)
    this.shell = terminalShell(command, this.env, process.platform, { userShell })
    this.isStreaming = terminalId !== undefined
    const facts = { ...tab, terminalId, command: this.shell.label, cwd: process.cwd() }
    this.link = new BridgeLink(socketPath, {
      // Built anew for each connection, so a bridge that comes back learns the tab's present size.
      hello: () => ({ v: 1, type: 'vud_host', ...facts, ...tabSize() }),
      onMessage: (message) => this.obey(message),
      onDrain: () => this.program?.resume(),
      onLost: () => {
        // A bridge that connects later must ask again, and `obey` would ignore its request if this
        // were still true.
        this.isStreaming = false
        // The program may be paused for a slow bridge, and a lost link brings no drain event to
        // wake it.
        this.program?.resume()
        if (terminalId !== undefined) this.program?.kill('SIGHUP')
      },
    })
  }

  async run(): Promise<number> {
    // Not waited for: the program of an ordinary tab starts whether or not there is a bridge.
    if (this.options.terminalId === undefined) this.link.keepConnected()
    else if (!(await this.link.connect())) {
      process.stdout.write("Varlo Roda's bridge isn't running on this machine, so this run can't start.\r\n")
      return 1
    }
    const place = { name: TERM, ...tabSize(), cwd: process.cwd(), env: this.env }
    const program = ptyHost.spawn(this.shell.file, this.shell.args, place)
    this.program = program
    program.onData((data) => this.show(data))
    this.followTab()
    // A program ended by a signal gets the shell's usual code: signal 15 gives 128 + 15 = 143.
    const exitCode = await new Promise<number>((resolve) =>
      program.onExit(({ exitCode, signal }) => resolve(signal ? 128 + signal : exitCode)),
    )
    // From here on, late signals, keys and bridge messages find no program and do nothing.
    this.program = undefined
    if (!this.isTabClosed && process.stdin.isTTY) process.stdin.setRawMode(false)
    await this.link.finish({ type: 'exit', exitCode, closed: this.isTabClosed || undefined })
    return exitCode
  }

  private show(data: string): void {
    if (!this.isTabClosed) process.stdout.write(data)
    // Kept even while nobody streams, since a later share begins with it.
    this.replay.add(data)
    // Else a program that prints faster than the room takes it would fill the memory.
    if (this.isStreaming && !this.link.send({ type: 'output', data })) this.program?.pause()
  }

  private obey({ type, on, data }: Record<string, unknown>): void {
    if (type === 'input' && typeof data === 'string') this.program?.write(data)
    if (type === 'kill') this.program?.kill('SIGHUP')
    // A repeated request changes nothing, so the screen isn't sent twice.
    if (type !== 'stream' || (on === true) === this.isStreaming) return
    this.isStreaming = on === true
    if (this.isStreaming) this.showPresentScreen()
  }

  /**
   * Runs in one go after streaming is switched on, so no live output can get ahead of the replayed
   * text.
   */
  private showPresentScreen(): void {
    const data = this.replay.recent()
    if (data) this.link.send({ type: 'output', data })
    const { cols, rows } = tabSize()
    if (cols <= 2) return
    // A program draws its whole screen anew when its size changes.
    this.program?.resize(cols - 1, rows)
    // The program was made one column narrower, say 79 in a tab of 80, and gets its width back
    // after this delay. The size is read again then, so a tab resized meanwhile isn't set back.
    setTimeout(() => this.fitProgram(), REDRAW_MS)
  }

  private fitProgram(): void {
    const { cols, rows } = tabSize()
    this.program?.resize(cols, rows)
  }

  private followTab(): void {
    const { stdin, stdout } = process
    const onClosed = () => {
      // A closing tab can show itself through several of these events. Only the first one counts,
      // and none after the program's exit.
      if (this.isTabClosed || !this.program) return
      this.isTabClosed = true
      this.program.kill('SIGHUP')
    }
    stdin.on('end', onClosed).on('error', onClosed)
    stdout.on('error', onClosed)
    process.on('SIGHUP', onClosed)
    // Having a listener keeps Node from ending the host at once, so it lives until the program
    // exits and can still report the code.
    for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => this.program?.kill('SIGTERM'))
    stdout.on('resize', () => {
      this.fitProgram()
      this.link.send({ type: 'size', ...tabSize() })
    })
    if (stdin.isTTY) {
      stdin.setRawMode(true)
      // Node's raw mode still adds a carriage return to each line feed, which would shift what full-screen programs draw.
      spawnSync('stty', ['-opost'], { stdio: ['inherit', 'ignore', 'ignore'] })
    }
    // Decoding as a stream keeps a character whole when its bytes arrive in two chunks.
    stdin.setEncoding('utf8').on('data', (keys: string) => this.program?.write(keys))
  }
}

function programEnvironment(noColor: boolean): Environment {
  // An inherited `FORCE_COLOR` would contradict the `NO_COLOR` set below.
  const dropped = [...NOT_INHERITED, ...(noColor ? ['FORCE_COLOR'] : [])]
  const inherited = Object.entries(process.env).filter(([name]) => !dropped.includes(name))
  // Later entries win: the user's own variables override the history defaults, and `TERM`
  // overrides an inherited one.
  return { ...WHOLE_HISTORY, ...Object.fromEntries(inherited), TERM, ...(noColor && { NO_COLOR: '1' }) }
}

function tabSize() {
  return { cols: process.stdout.columns || 80, rows: process.stdout.rows || 24 }
}
