import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { killAll, processTree, stillRunning } from './processes'
import { waitFor } from './waitFor'

export const REPOSITORY = fileURLToPath(new URL('../../../..', import.meta.url))

/** A program that a test started, with all that it prints. */
export class StartedProgram {
  output = ''
  /** Its exit code; null after a signal. */
  readonly exited: Promise<number | null>
  readonly child: ChildProcessWithoutNullStreams

  constructor(program: string, args: string[], env: NodeJS.ProcessEnv) {
    this.child = spawn(program, args, { env, cwd: REPOSITORY })
    this.exited = new Promise((resolve) => this.child.once('close', resolve))
    for (const stream of [this.child.stdout, this.child.stderr]) {
      stream.setEncoding('utf8').on('data', (text) => {
        this.output += text
      })
    }
  }

  get isRunning(): boolean {
    return this.child.exitCode === null && this.child.signalCode === null
  }

  /** The ids of the program and of all that it started. */
  processIds(): number[] {
    return this.isRunning && this.child.pid ? processTree(this.child.pid) : []
  }

  /** Signal 9 for the program and all that it started. */
  async kill(): Promise<void> {
    const pids = this.processIds()
    killAll(pids)
    await waitFor('the killed processes to end', () => stillRunning(pids).length === 0)
  }

  /** Like `waitFor`, but gives up as soon as the program has ended. */
  waitFor<Value>(what: string, look: () => Value | undefined | false): Promise<Value> {
    return waitFor(what, () => {
      const found = look()
      if (!found && !this.isRunning) throw new Error(`It ended while we waited for ${what}:\n${this.output}`)
      return found
    })
  }
}
