import type { ChildProcess } from 'node:child_process'
import { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { endProcessTree, SHELL_HOLDER_SCRIPT, startPowerShell } from './powerShell'

export const HOLDER_REQUEST_MS = 5000
/** A console holder's first request waits for its C# to compile. */
export const CONSOLE_REQUEST_MS = 30_000

/** An open process. Without `startedAt` nothing is held, and the rest does nothing. */
export interface Hold {
  startedAt: number | undefined
  killTree(): Promise<void>
  release(): void
}

interface Request {
  id: string
  line: string
  resolve(words: string[]): void
  deadline?: NodeJS.Timeout
}

/** Asks a long-lived helper one line at a time. A helper that breaks or misses a deadline is ended and replaced. */
export class Holder {
  private process: ChildProcess | undefined
  private asked: Request | undefined
  private readonly waiting: Request[] = []
  private readonly idleWaiters: (() => void)[] = []
  private lastId = 0

  constructor(
    private readonly start: () => ChildProcess = () => startPowerShell(SHELL_HOLDER_SCRIPT),
    private readonly endTree: (pid: number) => void = endProcessTree,
    private readonly requestMs = HOLDER_REQUEST_MS,
  ) {}

  /** Starting PowerShell stalls the bridge for a second or more, which must not fall on a kill. */
  warm(): void {
    try {
      this.process ??= this.follow(this.start())
    } catch {
      // The next request tries again, and fails if it still can't.
    }
  }

  get idle(): boolean {
    return this.asked === undefined && this.waiting.length === 0
  }

  async whenIdle(): Promise<void> {
    if (!this.idle) await new Promise<void>((resolve) => this.idleWaiters.push(resolve))
  }

  newId(): string {
    return String(++this.lastId)
  }

  /** Resolves to the answer's words, of which the first may be our own "timeout" or "failed". */
  request(verb: string, argument = '', id = this.newId(), first = false): Promise<string[]> {
    return new Promise((resolve) => {
      this.waiting[first ? 'unshift' : 'push']({ id, line: `${verb} ${id} ${argument}\n`, resolve })
      this.askNext()
    })
  }

  async hold(pid: number): Promise<Hold> {
    const id = this.newId()
    const [word, , time] = await this.request('hold', String(Math.trunc(pid)), id)
    const startedAt = word === 'started' ? Number(time) : undefined
    const tell = async (verb: string) => void (startedAt !== undefined && (await this.request(verb, '', id)))
    return { startedAt, killTree: () => tell('kill'), release: () => void tell('release') }
  }

  private askNext(): void {
    if (this.asked) return
    const request = this.waiting.shift()
    this.asked = request
    if (!request) {
      for (const wake of this.idleWaiters.splice(0)) wake()
      return
    }
    this.warm()
    request.deadline = setTimeout(() => this.replace(this.process, 'timeout'), this.requestMs).unref()
    if (this.process?.stdin) this.process.stdin.write(request.line)
    else this.replace(this.process, 'failed')
  }

  private follow(helper: ChildProcess): ChildProcess {
    helper.unref()
    for (const pipe of [helper.stdin, helper.stdout]) if (pipe instanceof Socket) pipe.unref()
    const fail = () => this.replace(helper, 'failed')
    helper.on('error', fail).on('exit', fail)
    helper.stdin?.on('error', fail)
    if (!helper.stdout) return helper
    createInterface(helper.stdout)
      .on('error', fail)
      .on('line', (line) => {
        const words = line.trim().split(' ')
        if (helper === this.process && this.asked && words[1] === this.asked.id) this.answer(words)
      })
    return helper
  }

  private replace(helper: ChildProcess | undefined, word: 'timeout' | 'failed'): void {
    if (helper !== this.process) return
    this.process = undefined
    // With its tree, since it may be a taskkill inside it that hangs.
    if (helper?.pid !== undefined && helper.exitCode === null && helper.signalCode === null) this.endTree(helper.pid)
    if (this.asked) this.answer([word, this.asked.id])
  }

  private answer(words: string[]): void {
    clearTimeout(this.asked?.deadline)
    this.asked?.resolve(words)
    this.asked = undefined
    this.askNext()
  }
}
