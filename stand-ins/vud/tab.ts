import { randomUUID } from 'node:crypto'
import { type IPty, spawn } from '@lydell/node-pty'

export const TERMINAL = 'com.vud.terminal'

export type StatusRecord = { state: string; kind?: string; msg?: string }
export type Session = { id: string; label: string }
type Opening = { session: Session; title: string; program: string[]; cwd?: string; env?: NodeJS.ProcessEnv }

/** A window with one terminal block: a real pseudo-terminal. */
export class VudTab {
  readonly id = `blk_${randomUUID().slice(0, 8)}`
  readonly session: Session
  readonly title: string
  /** All that was ever printed in it. */
  screen = ''
  status: StatusRecord | undefined
  exitCode: number | undefined
  private readonly pty: IPty

  constructor(
    { session, title, program: [file = '', ...args], cwd, env = process.env }: Opening,
    private readonly publish: (tab: VudTab, name: string, payload: object) => void,
  ) {
    this.session = session
    this.title = title
    const place = { VUD_SESSION: session.id, VUD_BLOCK: this.id }
    this.pty = spawn(file, args, { name: 'xterm-256color', cols: 100, rows: 30, cwd, env: { ...env, ...place } })
    this.pty.onData((data) => {
      this.screen += data
    })
    this.pty.onExit(({ exitCode }) => {
      this.exitCode = exitCode
      publish(this, 'child_exited', { exit_code: exitCode })
    })
  }

  get isOpen(): boolean {
    return this.exitCode === undefined
  }

  /** As the person at the computer does. */
  type(keys: string): void {
    this.pty.write(keys)
  }

  resize(columns: number, rows: number): void {
    this.pty.resize(columns, rows)
  }

  setStatus(record: StatusRecord | undefined): void {
    this.status = record
    this.publish(this, record ? 'program_status_changed' : 'program_status_removed', { record })
  }

  close(): void {
    if (this.isOpen) this.pty.kill('SIGHUP')
  }
}
