import type { IPty } from '@lydell/node-pty'
import type { Hold } from './holder'
import { exitReported, killWithoutWaitingForOutput, shellExited } from './libraryInternals'
import type { PtyGate } from './ptyGate'
import type { ShellRecord } from './shellRecord'

const TREE_KILL_WAIT_MS = 5000
const EXIT_REPORT_WAIT_MS = 2000
const SPAWN_CLOCK_SLACK_MS = 1000

interface TreeKillOptions {
  hold(pid: number): Promise<Hold>
  gate: PtyGate
  afterExit?(stopped: boolean): void
}

/**
 * The library's kill misses programs that have left the console, so this one first ends the shell's whole tree.
 * Call it right after the spawn, so that no report of the exit is missed. Its kills never fail.
 */
export function withTreeKill(pty: IPty, shell: ShellRecord, { hold, gate, afterExit }: TreeKillOptions) {
  let hasExited = false
  let killing: Promise<void> | undefined
  let hurry = () => {}
  const hurried = new Promise<void>((resolve) => {
    hurry = resolve
  })
  pty.onExit(() => {
    if (!hasExited) afterExit?.(killing !== undefined)
    hasExited = true
  })
  const reported = exitReported(pty)
  const hasEnded = () => hasExited || shellExited(pty)

  async function holdAndEnd(): Promise<void> {
    const held = hasEnded() ? undefined : await holdWithin(hold, shell.pid, hurried)
    const turn = gate.enter(() => end(held))
    void hurried.then(turn.promote)
    await turn.done
  }

  async function end(held: Hold | undefined): Promise<void> {
    if (held && !hasEnded() && isShell(held, shell)) {
      await within(held.killTree(), TREE_KILL_WAIT_MS)
      await within(reported, EXIT_REPORT_WAIT_MS)
    } else {
      held?.release()
    }
    const wasRunning = !hasEnded()
    // Windows has no signals, and the library throws when it is given one.
    killWithoutWaitingForOutput(pty, () => pty.kill()).catch(() => {})
    if (wasRunning) await within(reported, EXIT_REPORT_WAIT_MS)
  }

  function kill(): Promise<void> {
    killing ??= holdAndEnd()
    return killing
  }

  return {
    kill,
    killNow(): Promise<void> {
      hurry()
      return kill()
    },
  }
}

export function isShell({ startedAt }: Pick<Hold, 'startedAt'>, { spawnStarted, spawnEnded }: ShellRecord): boolean {
  if (startedAt === undefined) return false
  return startedAt >= spawnStarted - SPAWN_CLOCK_SLACK_MS && startedAt <= spawnEnded + SPAWN_CLOCK_SLACK_MS
}

async function holdWithin(
  hold: TreeKillOptions['hold'],
  pid: number,
  giveUp: Promise<void>,
): Promise<Hold | undefined> {
  const holding = hold(pid)
  const held = await within(Promise.race([holding, giveUp.then(() => undefined)]), TREE_KILL_WAIT_MS)
  if (!held) holding.then((late) => late.release()).catch(() => {})
  return held
}

/** Nothing when it fails or takes too long. The wait doesn't keep the bridge from exiting. */
function within<T>(work: Promise<T>, ms: number): Promise<T | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms, undefined).unref()
    void work.then(resolve, () => resolve(undefined)).finally(() => clearTimeout(timer))
  })
}
