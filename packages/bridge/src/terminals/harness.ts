import type { Environment } from '../platform'
import type { BridgeTerminal } from './terminal'

/** An agent tool that the bridge hears from inside its terminal. A one-shot shell command never counts as one. */
export interface Harness {
  /** The program word of its command lines. */
  readonly executable: string
  /** For its terminals. What the person has set wins. */
  readonly env?: Environment
  /** The command line to run in place of this one. Never fails. */
  rewrite?(command: string, environment: Environment): string | Promise<string>
  /** The room has heard of the terminal. `env` is the program's, without the terminal's identity. Never throws. */
  follow?(terminal: BridgeTerminal, start: { command: string; env: Environment }): void
}

/** For the requests of hooks: the terminal that a request proves, while it is shared. */
export type AsTerminal = (request: Record<string, unknown>) => BridgeTerminal | undefined
