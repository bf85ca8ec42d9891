// The two talks with the console holder: which console host is a shell's, and whether it may be ended now.
import { type ShellRecord, SPAWN_MARGIN_MS, type TerminalEntry } from './shellRecord'

const CONSOLE_RETRY_MS = 1000
const CONSOLE_RECHECK_MAX_MS = 600_000
const BINDING_RETRY_MS = 50
const BINDING_TRIES = 100
const SCAN_TRIES = 6

export interface ConsoleTalk {
  request(verb: string, argument: string, id: string, first?: boolean): Promise<string[]>
  newId(): string
  /** Resolves when no kill needs the computer. */
  turn(): Promise<void>
  bridgePid: number
  sleep(ms: number): Promise<unknown>
  /** The first wait before asking again. When it isn't finite, nothing is asked again. */
  recheckMs: number
}

export type Look = 'ended' | 'gone' | 'kept'

export function nextRecheckMs(ms: number): number {
  return Math.min(ms * 2, CONSOLE_RECHECK_MAX_MS)
}

/** Only a living shell can name its console host, so this goes ahead of all else and gives up at its exit. */
export async function bind(
  talk: ConsoleTalk,
  shell: ShellRecord,
  exit: AbortSignal,
): Promise<TerminalEntry | undefined> {
  const window = [shell.pid, shell.spawnStarted - SPAWN_MARGIN_MS, shell.spawnEnded + SPAWN_MARGIN_MS, talk.bridgePid]
  const exited = new Promise((resolve) => exit.addEventListener('abort', resolve))
  let recheckMs = talk.recheckMs
  let pending = 0
  while (!exit.aborted) {
    const [word, , host = ''] = await talk.request('bind', window.join(), talk.newId(), true)
    const [, pid, created] = /^(\d+):(\d+)$/.exec(host) ?? []
    if (word === 'bound' && created) return { ...shell, conhost: { pid: Number(pid), created } }
    if (word === 'bound' || word === 'unbound') break
    if (word === 'pending' ? ++pending === BINDING_TRIES : !Number.isFinite(recheckMs)) break
    await Promise.race([exited, talk.sleep(word === 'pending' ? BINDING_RETRY_MS : recheckMs)])
    if (word !== 'pending') recheckMs = nextRecheckMs(recheckMs)
  }
  return undefined
}

/** Ends the console host if nothing is attached. What is attached is ended first only where the bridge `stopped` it. */
export async function clean(talk: ConsoleTalk, terminal: TerminalEntry, stopped: boolean): Promise<Look> {
  const id = talk.newId()
  const ask = (verb: string, argument: string) => talk.turn().then(() => talk.request(verb, argument, id))
  const [held] = await ask('hold', `${terminal.conhost.pid},${terminal.conhost.created}`)
  if (held !== 'held') return held === 'gone' ? 'gone' : 'kept'

  const scan = `${terminal.pid},${terminal.spawnStarted - SPAWN_MARGIN_MS}`
  try {
    for (let attempt = 1; attempt <= SCAN_TRIES; attempt++) {
      if (attempt > 1) await talk.sleep(CONSOLE_RETRY_MS * 2 ** (attempt - 2))
      const [scanned, , members] = await ask('scan', scan)
      if (scanned === 'gone') return 'gone'
      if (scanned !== 'members' || !members) continue
      if (members !== '-' && !stopped) return 'kept'
      const [outcome] = members === '-' ? await ask('end', scan) : await ask('endmembers', members)
      if (outcome === 'ended' || outcome === 'gone') return outcome
    }
    return 'kept'
  } finally {
    void talk.request('release', '', id)
  }
}
