import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { bridgeHome } from '@varlo/bridge/config/home'
import { bridgeRunning, localRequest } from '@varlo/bridge/local/localClient'
import { socketPathFor } from '@varlo/bridge/platform'
import { isRecord } from '@varlo/protocol/isRecord'
import { ownProgram } from '@varlo/protocol/node/forkHidden'
import { retryDelay } from '@varlo/protocol/retryDelay'
import { log, logsDir } from '../log/log'
import { pipeToRotating, RotatingFile } from '../log/logFile'
import type { ShellFacts } from '../shell/desktopShell'
import { currentPairing } from './pairingState'

const KILL_AFTER_MS = 10_000
const PAIRING_WAIT_MS = 60_000
const BUSY_WAIT_MS = 3000
const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 5 * 60_000
/** A bridge that has run for so long didn't fail at its start. */
const SOUND_LIFE_MS = 60_000
const PAIRING_CODE = /^[A-Za-z0-9-]{4,64}$/

export interface BridgeProgram extends Pick<ShellFacts, 'executable' | 'scriptMode'> {
  script: string
  launchers: string | undefined
  isDevelopment: boolean
  platform?: NodeJS.Platform
  /** It has ended unasked and is started again. Told once for failures in a row, with its reason if it gave one. */
  onFailure?(reason: string): void
}

/** The bridge that the app runs itself. One that fails is started again, unless the person runs another by now. */
export class BridgeChild {
  private child: ChildProcess | undefined
  private pairChild: ChildProcess | undefined
  private failures = 0
  private isPairing = false
  private isClosed = false
  private bridgeLog: RotatingFile | undefined

  constructor(private readonly program: BridgeProgram) {}

  startBridge(): void {
    if (this.program.isDevelopment || this.child || this.isPairing || this.isClosed) return
    if (process.env.VARLO_NO_BRIDGE || currentPairing().status !== 'paired') return
    const child = this.runBridge(['run'])
    this.child = child
    log.info('bridge', 'started', { pid: child.pid })
    const startedAt = performance.now()
    let reason = ''
    child.on('message', (message) => {
      if (isRecord(message) && typeof message.failed === 'string') reason = message.failed
    })
    const onEnd = (code: number | null, signal: string | null) => {
      const isAsked = code === 0 || signal === 'SIGTERM'
      log[isAsked ? 'info' : 'warn']('bridge', 'exited', { code, signal })
      if (this.child !== child) return
      this.child = undefined
      if (performance.now() - startedAt > SOUND_LIFE_MS) this.failures = 0
      if (!isAsked) void this.startAgain(() => reason)
    }
    child.once('exit', onEnd).once('error', () => onEnd(null, null))
  }

  private async startAgain(reason: () => string): Promise<void> {
    const isUnlinked = currentPairing().status !== 'paired'
    if (isUnlinked || (await bridgeRunning(socketPathFor(bridgeHome())))) return
    if (this.failures === 0) this.program.onFailure?.(reason())
    setTimeout(() => this.startBridge(), retryDelay(this.failures++, FIRST_PAUSE_MS, LONGEST_PAUSE_MS)).unref()
  }

  /** For the quit: nothing starts afterwards. */
  async close(): Promise<void> {
    this.isClosed = true
    await Promise.all([this.stopBridge(), end(this.pairChild, (child) => child.kill())])
  }

  async pairThisComputer(code: string, roomUrl: string): Promise<void> {
    if (!PAIRING_CODE.test(code)) throw new Error('Invalid pairing code')
    if (this.isPairing) throw new Error('This computer is already being paired')
    this.isPairing = true
    try {
      // Else its last saved cursor could land on the new pairing.
      await this.stopBridge()
      if (this.isClosed) throw new Error("The app is quitting, so this computer wasn't paired.")
      await this.runPair(code, roomUrl)
    } finally {
      this.isPairing = false
      this.startBridge()
    }
  }

  /** How many terminals a quit would end. A bridge that the person runs outlives the app, so it doesn't count. */
  async bridgeBusyTerminals(): Promise<number | null> {
    if (!this.child) return 0
    const asking = localRequest(socketPathFor(bridgeHome()), { type: 'busy' }, { timeoutMs: BUSY_WAIT_MS })
    const answer = await asking.catch(() => undefined)
    const count = isRecord(answer) ? answer.terminals : undefined
    return typeof count === 'number' && Number.isInteger(count) && count >= 0 ? count : null
  }

  private async stopBridge(): Promise<void> {
    const child = this.child
    this.child = undefined
    await end(child, (running) => this.askToStop(running))
  }

  /** Windows has no signals: there one would end the bridge before it has told the room. */
  private askToStop(child: ChildProcess): void {
    if ((this.program.platform ?? process.platform) !== 'win32') child.kill()
    // This it hears too: without the channel, the app is gone.
    else if (child.connected) child.disconnect()
  }

  private async runPair(code: string, roomUrl: string): Promise<void> {
    const child = this.runBridge(['pair', '--url', roomUrl], 'pipe')
    this.pairChild = child
    // Other users of this computer can read the arguments. A bridge that has ended already says why in its log.
    child.stdin?.on('error', () => {}).end(`${code}\n`)
    const patience = setTimeout(() => child.kill('SIGKILL'), PAIRING_WAIT_MS)
    const [exitCode] = await once(child, 'exit').finally(() => clearTimeout(patience))
    if (exitCode === 0) return
    if (child.killed) throw new Error("The room didn't answer within 60 seconds, so this computer wasn't paired.")
    throw new Error("Pairing failed. See bridge.log in the app's logs.")
  }

  private runBridge(words: string[], input: 'ignore' | 'pipe' = 'ignore'): ChildProcess {
    const { executable, scriptMode, script, launchers } = this.program
    const child = spawn(ownProgram(executable), [script, ...words], {
      env: {
        ...process.env,
        ...scriptMode,
        ...(launchers && { VARLO_BRIDGE_BIN_DIR: launchers }),
        // A relative one would mean another folder there.
        ...(process.env.VARLO_BRIDGE_HOME && { VARLO_BRIDGE_HOME: bridgeHome() }),
      },
      // A run that names no folder starts in the bridge's own.
      cwd: homedir(),
      // By the channel's end the bridge notices that the app is gone.
      stdio: [input, 'pipe', 'pipe', 'ipc'],
      windowsHide: true,
    })
    const output = this.openBridgeLog()
    for (const stream of [child.stdout, child.stderr]) {
      if (output && stream) pipeToRotating(stream, output)
      else stream?.resume()
    }
    return child
  }

  private openBridgeLog(): RotatingFile | undefined {
    try {
      this.bridgeLog ??= new RotatingFile(logsDir(), 'bridge.log')
    } catch {
      // The bridge matters more than its log.
    }
    return this.bridgeLog
  }
}

async function end(child: ChildProcess | undefined, askToStop: (child: ChildProcess) => void): Promise<void> {
  // One that never started has no number.
  if (!child?.pid || child.exitCode !== null || child.signalCode !== null) return
  const exited = once(child, 'exit')
  askToStop(child)
  const patience = setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS)
  await exited
  clearTimeout(patience)
}
