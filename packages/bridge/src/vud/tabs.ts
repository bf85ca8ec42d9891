import type { Socket } from 'node:net'
import { homedir } from 'node:os'
import { VUD_TABS_TOOL, type VudTab } from '@varlo/protocol'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import type { Outbox } from '../link/outbox'
import { type Environment, expandHome, type Platform } from '../platform'
import { bridgeCommand } from '../platform/bridgeCommand'
import type { BridgePart } from '../sharing/part'
import { HostLink, readHello } from './hostLink'
import { type Layout, readLayout } from './layout'
import { openTab, type VudCall, VudError, vudJson } from './vudCli'

const DISCOVERY_MS = 30_000
const OPEN_WAIT_MS = 20_000
const SOON_MS = 200
const SHORTEST_REF_END = 4

export type VudOption = {
  executable?: string
  /** The words that start this bridge's command line. */
  bridgeCommand?: string[]
  pollMs?: number
  openWaitMs?: number
  platform?: Platform
}

type VudNeeds = VudOption & { env: Environment; socketPath: string; outbox: Pick<Outbox, 'emit'> }
type OpenRequest = {
  terminalId: string
  command?: string
  cwd?: string
  title?: string
  userShell: boolean
  noColor: boolean
}

export class VudTabError extends Error {
  override name = 'VudTabError'

  constructor(
    readonly reason: 'vud_unavailable' | 'vud_tab_failed',
    message: string,
  ) {
    super(message)
  }
}

/** What the bridge knows of Vud on this computer. Only a tab whose program runs in our host can be shared. */
export class VudTabs implements BridgePart {
  readonly hosts = new Map<string, HostLink>()
  /** The terminal that shares each tab. */
  readonly sharedAs = new Map<string, string>()
  private readonly waiting = new Map<string, (host: HostLink) => void>()
  private layout: Layout = { running: false, tabs: new Map() }
  private looking: Promise<void> | undefined
  private poll: NodeJS.Timeout | undefined
  private nextLook: NodeJS.Timeout | undefined
  private lastReport = ''
  private hasLooked = false
  private isReporting = false
  private isClosed = false

  constructor(readonly needs: VudNeeds) {}

  readonly call: VudCall = (args) => vudJson(this.needs.executable ?? 'vud', args, this.needs.env)

  get available(): boolean {
    return (this.needs.platform ?? process.platform) !== 'win32' && this.needs.executable !== undefined
  }

  tools(): string[] {
    return this.available ? [VUD_TABS_TOOL] : []
  }

  start(): void {
    if (!this.available) return
    void this.look()
    this.poll = setInterval(() => this.look(), this.needs.pollMs ?? DISCOVERY_MS).unref()
  }

  enableReports(): void {
    this.isReporting = this.available
    this.report()
  }

  /** Takes a local connection whose first line was a host's hello. */
  attach(socket: Socket, firstLine: Record<string, unknown>, rest?: Buffer): void {
    const hello = readHello(firstLine)
    // A run's program ends with its link, and nobody would see one whose start was given up.
    const isGivenUp = hello && hello.terminalId !== '' && !this.waiting.has(hello.terminalId)
    if (!hello || isGivenUp || !this.available || this.isClosed) return void socket.destroy()
    const host = new HostLink(socket, hello, rest)
    this.hosts.get(host.tabRef)?.close()
    this.hosts.set(host.tabRef, host)
    host.onEnded(() => {
      if (this.hosts.get(host.tabRef) === host) this.hosts.delete(host.tabRef)
      this.soon()
    })
    this.waiting.get(hello.terminalId)?.(host)
    this.soon()
  }

  /** By a tab's id, the end of it, or its title. Nothing when several match. */
  find(target: string): HostLink | undefined {
    const matching = [...this.hosts.values()].filter(
      ({ tabRef }) =>
        (target.length >= SHORTEST_REF_END && tabRef.endsWith(target)) ||
        this.layout.tabs.get(tabRef)?.title.toLowerCase() === target.toLowerCase(),
    )
    return this.hosts.get(target) ?? (matching.length === 1 ? matching[0] : undefined)
  }

  list(): VudTab[] {
    const tabs = [...this.hosts.values()].map(({ tabRef, sessionRef, hello: { command, cwd } }) => {
      const { session = '', title = '' } = this.layout.tabs.get(tabRef) ?? {}
      const terminalRef = this.sharedAs.get(tabRef)
      return { tabRef, sessionRef, session, title: title || command, command, cwd: cwd || undefined, terminalRef }
    })
    return tabs.sort((a, b) => a.session.localeCompare(b.session) || a.title.localeCompare(b.title))
  }

  report(): void {
    // Before the first look, the room would be told that Vud isn't running.
    if (!this.isReporting || !this.hasLooked || this.isClosed) return
    const otherTabs = [...this.layout.tabs.keys()].filter((tabRef) => !this.hosts.has(tabRef)).length
    const found = { running: this.layout.running, tabs: this.list(), otherTabs }
    if (JSON.stringify(found) === this.lastReport) return
    this.lastReport = JSON.stringify(found)
    void this.needs.outbox.emit({ type: 'vud_found', ...found })
  }

  /** Opens a tab for a run of the room, and gives its host once that has connected. */
  async open(request: OpenRequest): Promise<HostLink> {
    if (!this.available)
      throw new VudTabError('vud_unavailable', "This machine has no Vud CLI, or Vud tabs aren't offered here.")
    await this.lookAfresh()
    if (!this.layout.running) throw new VudTabError('vud_unavailable', "Vud isn't running on this machine.")
    // The host may connect before Vud has answered.
    const connected = new Promise<HostLink>((resolve) => this.waiting.set(request.terminalId, resolve))
    const isInTime = waitAtMost(connected, this.needs.openWaitMs ?? OPEN_WAIT_MS)
    try {
      const opened = this.openTabFor(request)
      // A tab whose host has connected is open, whatever Vud answers.
      await Promise.race([connected, opened])
      if (await isInTime) return await connected
      const tab = await opened
      if (tab) await this.call(['block', 'close', '-s', tab.session, tab.block]).catch(() => {})
      throw new VudTabError('vud_tab_failed', "The Vud tab didn't connect to the bridge in time.")
    } finally {
      this.waiting.delete(request.terminalId)
      this.soon()
    }
  }

  close(): void {
    this.isClosed = true
    clearInterval(this.poll)
    clearTimeout(this.nextLook)
    for (const host of this.hosts.values()) host.close()
  }

  /** Nothing when Vud left open whether it did. */
  private openTabFor({ terminalId, command, cwd, title = '', userShell, noColor }: OpenRequest) {
    const { env, socketPath, bridgeCommand: own = bridgeCommand(env) } = this.needs
    const program = [...own, 'vud-host', '--terminal', terminalId, '--socket', socketPath]
    if (command) program.push('--command', command)
    if (userShell) program.push('--user-shell')
    if (noColor) program.push('--no-color')
    const place = { session: this.layout.ownSession, folder: expandHome(cwd) || homedir() }
    return openTab(this.call, { ...place, title, program, takesFocus: false }).catch((error) => {
      if (error instanceof VudError && error.isRefusal) throw new VudTabError('vud_tab_failed', error.message)
    })
  }

  private soon(): void {
    clearTimeout(this.nextLook)
    if (!this.isClosed) this.nextLook = setTimeout(() => this.lookAfresh(), SOON_MS).unref()
  }

  /** A look that is under way may have begun before what the caller wants to see. */
  async lookAfresh(): Promise<void> {
    if (!this.available) return
    await this.looking
    await this.look()
  }

  private look(): Promise<void> {
    this.looking ??= readLayout(this.call).then((layout) => {
      this.looking = undefined
      this.layout = layout
      this.hasLooked = true
      this.report()
    })
    return this.looking
  }
}
