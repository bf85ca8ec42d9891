import { hostname } from 'node:os'
import { Queue } from '@varlo/protocol/queue'
import { VERSION } from '@varlo/protocol/version'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import { type Adapter, availableTools } from './adapters'
import { InstalledTools } from './adapters/installedTools'
import { ClaudeTerminals } from './claudeHooks/claudeTerminals'
import { SeenFolders } from './clones/seenFolders'
import { CodexTerminals } from './codex/codexTerminals'
import { validateLimits } from './config'
import { receive } from './dispatch'
import { type HermesSettings, HermesTerminals } from './hermes/hermesTerminals'
import type { RoomLink } from './link/convexLink'
import { Outbox } from './link/outbox'
import type { Environment } from './platform'
import { ProfileKeeper } from './profiles/keeper'
import type { Pairing } from './profiles/scope'
import { RunInboxes } from './runMessages/runInboxes'
import { RunKeys } from './runMessages/runKeys'
import { say } from './runPosts/say'
import { UnansweredPosts } from './runPosts/unansweredPosts'
import type { Machine } from './sharing/machineRules'
import type { BridgePart } from './sharing/part'
import { SharingState } from './sharing/sharingState'
import { SlowWork } from './slowWork'
import type { SpacesOption } from './spaces/spaceShare'
import { SpaceSharing } from './spaces/spaceSharing'
import type { Harness } from './terminals/harness'
import type { BridgeTerminal } from './terminals/terminal'
import { Terminals } from './terminals/terminals'
import type { TerminalHost } from './terminals/types'
import { type ThreadOptions, Threads } from './threads/threads'
import { type VudOption, VudTabs } from './vud/tabs'
import { SavedFiles } from './zozuFiles/savedFiles'

const CLOSE_WAIT_MS = 2000
// An order in hand takes milliseconds: what may take long is slow work.
const ORDER_WAIT_MS = 500
export const FAILED_ORDER = "Couldn't do what the room asked"

export type BridgeOptions = Machine &
  Omit<ThreadOptions, 'pairing'> & {
    link: RoomLink
    terminalHost: TerminalHost
    profilesDir: string
    /** Where programs in terminals reach this bridge. */
    socketPath: string
    /** Lists the workspaces in which files were saved for runs. */
    zozuFilesIndex: string
    /** Lists the folders in which this computer's person has worked. */
    seenFoldersFile: string
    /** Where the hook settings for Claude Code are written. Without it, Claude Code starts without them. */
    claudeHooksFile?: string
    /** Whether Codex runs through the bridge's wrapper. */
    codex?: boolean
    /** Without it, Hermes Agent is not followed. */
    hermes?: HermesSettings
    adapters?: Adapter[]
    spaces?: SpacesOption
    vud?: VudOption
    pairing?: Pairing
    afterSeq?: number
    /** Laid over the bridge's own environment for everything it starts. */
    env?: Environment
    /** The room has dropped this bridge, so its owner should close it. */
    onError?(error: unknown): void
    /** Hears of faults that the bridge lives with. */
    warn?(what: string, error: unknown): void
    dropToken?(): Promise<unknown>
  }

/** Holds the parts of a running bridge, and starts and ends them in order. What they do is in their own modules. */
export class Bridge {
  readonly machine: Machine
  readonly sharing = new SharingState()
  /** Room messages, and local requests that start a terminal, take turns here. */
  readonly commands = new Queue()
  readonly slowWork: SlowWork
  readonly terminals = new Terminals()
  readonly runKeys = new RunKeys()
  readonly posts = new UnansweredPosts()
  /** Who was told that their keys came too late, and in which terminal, until somebody types in time again. */
  readonly toldOfLateKeys = new Set<string>()
  readonly link: RoomLink
  readonly terminalHost: TerminalHost
  readonly socketPath: string
  readonly adapters: Adapter[]
  readonly dropToken: BridgeOptions['dropToken']
  readonly outbox: Outbox
  readonly profiles: ProfileKeeper
  readonly folders: SeenFolders
  readonly inboxes: RunInboxes
  readonly threads: Threads
  /** Absent on a computer without Cua. */
  readonly spaces: SpaceSharing | undefined
  readonly vudTabs: VudTabs
  readonly claude: ClaudeTerminals
  readonly codex: CodexTerminals
  readonly harnesses: Harness[]
  readonly tools: InstalledTools
  /** Each step of `BridgePart` reaches them in this order. */
  readonly parts: BridgePart[]

  constructor(readonly options: BridgeOptions) {
    const { link, belongsTo, linkedBy, profilesDir, pairing, onError = () => {}, warn = () => {} } = options
    const { sharing, terminals, runKeys } = this
    const outbox = new Outbox({
      link,
      sharing,
      runKeys,
      onUnlinked: onError,
      onRefused: ({ type }, error) => warn(`The room takes no ${type} like this one`, error),
      onStalled: ({ type }, error) =>
        warn(`The room keeps failing to take ${type}, so it is sent again and again`, error),
    })
    this.slowWork = new SlowWork((error) => warn(FAILED_ORDER, error))
    const savedFiles = new SavedFiles(options.zozuFilesIndex)
    this.link = link
    this.outbox = outbox
    this.terminalHost = options.terminalHost
    this.socketPath = options.socketPath
    this.adapters = options.adapters ?? []
    this.dropToken = options.dropToken
    this.machine = { limits: validateLimits(options.limits), belongsTo, linkedBy }
    this.profiles = new ProfileKeeper({ profilesDir, pairing, terminals, outbox, warn })
    this.inboxes = new RunInboxes({ link, outbox, sharing, terminals, savedFiles })
    const hooks = { inboxes: this.inboxes, asTerminal: this.asTerminal.bind(this) }
    this.claude = new ClaudeTerminals({ ...hooks, hooksFile: options.claudeHooksFile })
    this.codex = new CodexTerminals({ ...hooks, wraps: options.codex ?? false, say: (...post) => say(this, ...post) })
    const hermes = new HermesTerminals({ inboxes: this.inboxes, socketPath: this.socketPath, settings: options.hermes })
    this.harnesses = [this.claude, this.codex, hermes]
    const { machine, adapters, environment } = this
    this.folders = new SeenFolders({ file: options.seenFoldersFile, machine, environment })
    this.threads = new Threads({ ...options, outbox, sharing, runKeys, machine, adapters, environment })
    this.spaces = options.spaces && new SpaceSharing({ ...options.spaces, outbox, machine })
    this.vudTabs = new VudTabs({ ...options.vud, env: environment, socketPath: this.socketPath, outbox })
    const tools = () => [...availableTools(this.adapters), ...this.vudTabs.tools()]
    this.tools = new InstalledTools(tools, outbox)
    this.parts = [
      this.slowWork,
      this.tools,
      this.folders,
      this.profiles,
      runKeys,
      this.threads,
      ...(this.spaces ? [this.spaces] : []),
      terminals,
      this.vudTabs,
      // After every part whose end removes saved files, so that the close waits for that.
      savedFiles,
    ]
  }

  get environment(): Environment {
    return { ...process.env, ...this.options.env }
  }

  /** The terminal that a local request may act as. */
  asTerminal({ terminalId, secret }: Record<string, unknown>): BridgeTerminal | undefined {
    return this.sharing.isOn ? this.terminals.proven(terminalId, secret) : undefined
  }

  async start(): Promise<void> {
    for (const part of this.parts) await part.load?.()
    await this.link.take?.()
    await this.outbox.emit({
      type: 'register_machine',
      hostname: hostname(),
      os: process.platform,
      bridgeVersion: VERSION,
      tools: this.tools.look(),
      limits: this.machine.limits,
      afterSeq: this.options.afterSeq,
    })
    for (const part of this.parts) await part.start?.()
    this.link.onMessage((message, ...how) => this.commands.run(() => receive(this, message, ...how)))
  }

  /** Never fails, and never waits long for a room that has gone. The link and the local socket are the caller's. */
  async close(): Promise<void> {
    // Nobody would do it in this bridge's place.
    await waitAtMost(this.commands.settled(), ORDER_WAIT_MS)
    this.sharing.close()
    const lastWork = this.parts.map(async (part) => part.close?.())
    await waitAtMost(Promise.allSettled([...lastWork, this.commands.settled(), this.outbox.sent()]), CLOSE_WAIT_MS)
    this.outbox.close()
  }
}
