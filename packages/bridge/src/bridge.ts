import { hostname } from 'node:os'
import { type Adapter, availableTools } from './adapters'
import { validateLimits } from './config'
import type { RoomLink } from './convexLink'
import { receive } from './dispatch'
import type { Machine } from './machineRules'
import { Outbox } from './outbox'
import type { Environment } from './platform'
import { ProfileKeeper } from './profiles/keeper'
import { type Pairing, scopeProfiles } from './profiles/scope'
import { Profiles } from './profiles/store'
import { Queue } from './queue'
import { RunInboxes } from './runMessages/runInboxes'
import { RunKeys } from './runMessages/runKeys'
import { SharingState } from './sharingState'
import type { BridgeTerminal } from './terminals/terminal'
import { Terminals } from './terminals/terminals'
import type { TerminalHost } from './terminals/types'
import { BRIDGE_VERSION } from './version'
import { waitAtMost } from './waitAtMost'
import { SavedFiles } from './zozuFiles/savedFiles'

const CLOSE_WAIT_MS = 2000

export type BridgeOptions = Machine & {
  link: RoomLink
  terminalHost: TerminalHost
  profilesDir: string
  /** Where programs in terminals reach this bridge. */
  socketPath: string
  /** Lists the workspaces in which files were saved for runs. */
  zozuFilesIndex: string
  /** Where the hook settings for Claude Code are written. Without it, Claude Code starts without them. */
  claudeHooksFile?: string
  adapters?: Adapter[]
  pairing?: Pairing
  afterSeq?: number
  /** Laid over the bridge's own environment for everything it starts. */
  env?: Environment
  /** A send failed. Nothing reaches the room any more, so the owner should close the bridge. */
  onError?(error: unknown): void
  /** A login profile could not be removed. The bridge tries again by itself. */
  onProfileError?(error: unknown): void
  dropToken?(): Promise<unknown>
}

/** Holds the parts of a running bridge, and starts and ends them in order. What they do is in their own modules. */
export class Bridge {
  readonly machine: Machine
  readonly sharing = new SharingState()
  /** Room messages, and local requests that start a terminal, take turns here. */
  readonly commands = new Queue()
  readonly terminals = new Terminals()
  readonly inboxes = new RunInboxes(this)
  readonly runKeys = new RunKeys()
  readonly savedFiles: SavedFiles
  readonly outbox: Outbox
  readonly profiles: ProfileKeeper

  constructor(readonly options: BridgeOptions) {
    const { link, belongsTo, linkedBy } = options
    this.machine = { limits: validateLimits(options.limits), belongsTo, linkedBy }
    this.outbox = new Outbox(link, this.sharing, this.runKeys, (error) => options.onError?.(error))
    this.savedFiles = new SavedFiles(options.zozuFilesIndex)
    this.profiles = new ProfileKeeper(new Profiles(options.profilesDir), this.terminals, this.outbox, (error) =>
      options.onProfileError?.(error),
    )
  }

  get environment(): Environment {
    return { ...process.env, ...this.options.env }
  }

  /** The terminal that a local request may act as. */
  asTerminal({ terminalId, secret }: Record<string, unknown>): BridgeTerminal | undefined {
    return this.sharing.isOn ? this.terminals.proven(terminalId, secret) : undefined
  }

  async start(): Promise<void> {
    const { link, profilesDir, pairing, adapters = [], afterSeq } = this.options
    if (pairing) await scopeProfiles(profilesDir, pairing)
    await this.profiles.load()
    this.savedFiles.prune()
    const registered = this.outbox.emit({
      type: 'register_machine',
      hostname: hostname(),
      os: process.platform,
      bridgeVersion: BRIDGE_VERSION,
      tools: availableTools(adapters),
      limits: this.machine.limits,
      afterSeq,
    })
    this.profiles.beginReports()
    await registered
    await this.profiles.expireProfiles()
    link.onMessage((message) => this.commands.run(() => receive(this, message)))
  }

  /** Never fails, and never waits long for a room that has gone. The link and the local socket are the caller's. */
  async close(): Promise<void> {
    this.sharing.close()
    this.profiles.close()
    this.runKeys.clear()
    const kills = this.terminals.endAll()
    const lastWork = [kills, this.commands.settled(), this.outbox.sent(), this.savedFiles.settled()]
    await waitAtMost(Promise.allSettled(lastWork), CLOSE_WAIT_MS)
  }
}
