import type { Prompt, ReportedRunState } from '@varlo/protocol'
import type { Environment } from '../platform'
import type { AdapterBridge, BridgeEvents, SavedThreads, ThreadReport } from './threadTypes'

/** `unknown` says that the tool can't be followed. A prompt comes only with `waiting`. */
export type RunUpdate = { state: ReportedRunState; prompt?: Prompt }

export type AdapterContext = {
  /** As it was asked for, before the bridge added anything of its own. */
  command: string
  cwd: string
  /** The terminal's own, without its identity, so that a tool reaches the same server as the terminal does. */
  env: Environment
  report(update: RunUpdate): void
}

export type AdapterHandle = { close(): void }

/** What the bridge knows of one tool. */
export interface Adapter {
  /** The tool's name in the room. */
  name: string
  /** The tool counts as installed when this is found. */
  executable: string
  matches(command: string): boolean
  /** Follows the run from outside. Never throws: what it can't follow, it reports as `unknown`. */
  start?(context: AdapterContext): AdapterHandle
  /** For a tool whose runs are threads of its own. Called when sharing starts, and again when it resumes. */
  startBridge?(report: ThreadReport, saved: SavedThreads, events: BridgeEvents): AdapterBridge
}
