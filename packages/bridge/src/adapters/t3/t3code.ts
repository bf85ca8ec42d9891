import { isCommand } from '../commandLine'
import type { AdapterBridge, BridgeEvents, SavedThreads, T3Selection, ThreadReport } from '../threadTypes'
import type { Adapter } from '../types'
import { startClient } from './client'
import { T3_TIMINGS, type T3Options, type T3Settings } from './options'
import { startPolling } from './polling'
import { startPairing } from './selfPairing'
import type { T3Session } from './t3client'

/** Makes the threads of T3 Code on this computer into runs of the room. It follows no terminal. */
export class T3CodeAdapter implements Adapter {
  readonly name = 't3code'
  readonly executable: string
  private readonly settings: T3Settings
  private readonly selectionChanged = new Set<() => void>()
  private selection: T3Selection
  private session: T3Session | undefined
  private pairedAt = -Infinity

  constructor(options: T3Options = {}) {
    this.executable = options.executable ?? 't3'
    this.settings = {
      ...T3_TIMINGS,
      ...options,
      executable: this.executable,
      pairBySelf: (how) => this.pairBySelf(how),
    }
    this.selection = { threads: options.sharedThreads ?? [] }
    this.session = options.session
  }

  matches(command: string): boolean {
    return isCommand(command, 't3')
  }

  setSelection({ environmentId, threads }: T3Selection): void {
    this.selection = { environmentId: environmentId || undefined, threads: [...threads] }
    for (const reconcile of this.selectionChanged) reconcile()
  }

  startBridge(report: ThreadReport, { launched, shared }: SavedThreads, events: BridgeEvents): AdapterBridge {
    if (shared) this.setSelection(shared)
    const { settings, session } = this
    const start = { settings, report, events, launched, selection: () => this.selection }
    const mode = session ? startClient(session, start) : settings.pairAgain ? startPairing(start) : startPolling(start)
    this.selectionChanged.add(mode.reconcile)
    return {
      threads: mode.threads,
      local: { catalog: mode.catalog, share: (selection) => this.setSelection(selection) },
      close: () => {
        this.selectionChanged.delete(mode.reconcile)
        mode.close()
      },
    }
  }

  /** Each pairing leaves a session in T3 Code, so they are kept apart in time. */
  private async pairBySelf({ skipWait } = { skipWait: false }): Promise<T3Session | undefined> {
    const { pairAgain, loadSession, now, refusedRetryMs } = this.settings
    if (!pairAgain || (!skipWait && now() - this.pairedAt < refusedRetryMs)) return undefined
    this.pairedAt = now()
    // Its person may have paired it since the bridge started without a session.
    const saved = this.session ? undefined : await loadSession?.().catch(() => undefined)
    const session = saved ?? (await pairAgain().catch(() => undefined))
    if (!session?.token) return undefined
    // When sharing resumes, the next client starts with it.
    this.session = session
    return session
  }
}
