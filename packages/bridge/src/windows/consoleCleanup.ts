import { setTimeout as sleep } from 'node:timers/promises'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { Queue } from '@varlo/protocol/queue'
import { ConsoleRecords, type OtherRecord } from './consoleRecords'
import { bind, type ConsoleTalk, clean, type Look, nextRecheckMs } from './consoleSteps'
import { type ShellRecord, type TerminalEntry, terminalKey } from './shellRecord'

const CONSOLE_END_DELAY_MS = 1000
const CONSOLE_RECHECK_MS = 30_000

export type CleanupOptions = Pick<ConsoleTalk, 'request' | 'newId' | 'turn'> & Partial<ConsoleTalk>

/** Once a shell has exited the library can't close its console, and the console host would outlive even the bridge. */
export class ConsoleCleanup {
  private readonly talk: ConsoleTalk
  private readonly steps = new Queue()
  private readonly bindings = new Map<string, { bound: Promise<TerminalEntry | undefined>; exit: AbortController }>()
  private readonly live = new Set<TerminalEntry>()
  private folder: string | undefined
  private records: ConsoleRecords | undefined
  private user: Promise<string | undefined> | undefined

  constructor(options: CleanupOptions) {
    const quietSleep = (ms: number) => sleep(ms, undefined, { ref: false })
    this.talk = { bridgePid: process.pid, sleep: quietSleep, recheckMs: CONSOLE_RECHECK_MS, ...options }
  }

  recordIn(folder: string): void {
    this.folder = folder
  }

  spawned(shell: ShellRecord): void {
    const exit = new AbortController()
    const bound = bind(this.talk, shell, exit.signal).then((terminal) => {
      if (!terminal) return undefined
      this.live.add(terminal)
      void this.recordLive()
      return terminal
    })
    this.bindings.set(terminalKey(shell), { bound, exit })
  }

  /** Resolves to the outcome of the first look. After `kept`, more follow. */
  async afterExit(shell: ShellRecord, stopped: boolean): Promise<Look | 'unbound'> {
    const binding = this.bindings.get(terminalKey(shell))
    this.bindings.delete(terminalKey(shell))
    binding?.exit.abort()
    const terminal = await binding?.bound
    if (!terminal) return 'unbound'
    await this.talk.sleep(CONSOLE_END_DELAY_MS)
    const look = await this.steps.run(() => clean(this.talk, terminal, stopped))
    void this.settle(look, terminal, stopped, () => {
      this.live.delete(terminal)
      this.records?.remove(terminal)
    })
    return look
  }

  /** Ends the console hosts that this account's earlier bridges left, but never a program that still uses one. */
  sweep(folder: string): Promise<void> {
    return this.steps.run(async () => {
      const user = await this.whoami()
      if (!user) return
      const records = new ConsoleRecords(folder, user, this.talk.bridgePid)
      for (const other of records.others()) {
        if (other.record.terminals.length === 0 || !(await this.exited(other))) continue
        for (const terminal of other.record.terminals) {
          const look = await clean(this.talk, terminal, false)
          void this.settle(look, terminal, false, () => records.drop(other, terminal))
        }
      }
    })
  }

  /** This account's SID. Only an answer is remembered. */
  whoami(): Promise<string | undefined> {
    this.user ??= this.talk.request('whoami', '', this.talk.newId(), true).then(([word, , sid = '']) => {
      if (word === 'user' && /^S-[\d-]+$/.test(sid)) return sid
      this.user = undefined
      return undefined
    })
    return this.user
  }

  private async recordLive(): Promise<void> {
    const { folder } = this
    const user = folder && (await this.whoami())
    if (!folder || !user) return
    this.records ??= new ConsoleRecords(folder, user, this.talk.bridgePid)
    for (const terminal of this.live) this.records.add(terminal)
  }

  private async settle(first: Look, terminal: TerminalEntry, stopped: boolean, forget: () => void): Promise<void> {
    let look = first
    for (let waitMs = this.talk.recheckMs; look === 'kept'; waitMs = nextRecheckMs(waitMs)) {
      if (!Number.isFinite(waitMs)) return
      await this.talk.sleep(waitMs)
      look = await this.steps.run(() => clean(this.talk, terminal, stopped))
    }
    forget()
  }

  /** A process with its number that started after its first terminal is another program. */
  private async exited({ record: { pid, terminals } }: OtherRecord): Promise<boolean> {
    if (!isRunning(pid)) return true
    const firstSpawn = Math.min(...terminals.map(({ spawnStarted }) => spawnStarted))
    await this.talk.turn()
    const [word, , answer] = await this.talk.request('alive', `${pid},${firstSpawn}`, this.talk.newId())
    return word === 'alive' && answer === 'no'
  }
}
