import type { T3ShareRequest } from '@varlo/protocol/t3Sharing'
import type { AnalyticsIdentity, AnalyticsState } from './analyticsSpec'
import type { AgentSetupState, BridgeCliStatus, McpAnswer, McpHarness, SkillTarget } from './commandsSpec'
import type { DeepLink } from './deepLinks'
import type { LogFields, LogLevel } from './logRules'
import type { NotifyAnswer, NotifyRequest } from './notifySpec'
import type { PermissionKind, PermissionsState } from './permissionsSpec'
import type { T3ThreadsView } from './t3ThreadsView'
import type { LoginItemState, UpdateState } from './updateSpec'

/** What the app's window finds as `varlo`. Outside the app there is none, so every member may be missing. */
export type Desktop = Partial<DesktopConstants & DesktopRequests & DesktopNotes & DesktopListeners>

export interface DesktopConstants {
  platform: string
  telemetryOff: boolean
  telemetryTest: boolean
  fakeMedia: boolean
}

/** A failure's message is the sentence to show. */
export interface DesktopRequests {
  /** What a person types to run this app's bridge. */
  bridgeCommand(): Promise<string | null>
  bridgeCli(): Promise<BridgeCliStatus | null>
  /** Puts all three programs on PATH. */
  installBridgeCli(): Promise<BridgeCliStatus>
  agentSetup(): Promise<AgentSetupState | null>
  installAgentSkill(target: SkillTarget): Promise<AgentSetupState>
  addMcpServer(harness: McpHarness): Promise<McpAnswer>
  bridgePairing(): Promise<PairingStatus | null>
  /** While a copy of this computer's bridge is at work with the same link: where. This computer's own waits meanwhile. */
  bridgeWaitsFor(): Promise<{ machineId: string; hostname: string } | null>
  pairThisComputer(code: string, options?: { replace?: boolean }): Promise<void>
  /** How many terminals a quit would end; null when the bridge doesn't say. */
  restartTerminals(): Promise<number | null>
  /** From this computer's own bridge. */
  t3Threads(): Promise<T3ThreadsView | null>
  shareT3Threads(request: T3ShareRequest): Promise<T3ThreadsView>
  copyText(text: string): Promise<void>
  takeDeepLinks(): Promise<DeepLink[]>
  takeOpenSettings(): Promise<boolean>
  notify(request: NotifyRequest, session: string): Promise<void>
  dismissNotification(key: string): Promise<void>
  reconcileNotifications(session: string, liveKeys: string[]): Promise<void>
  endNotificationSession(session: string): Promise<void>
  testNotification(): Promise<void>
  permissions(): Promise<PermissionsState | null>
  askPermission(kind: 'microphone' | 'camera'): Promise<PermissionsState | null>
  openPermission(kind: PermissionKind): Promise<void>
  screenSources(): Promise<ScreenSource[]>
  chooseScreenSource(id: string, name: string, withSound?: boolean): Promise<void>
  /** A loopback address that serves the first of these that answers. Fails with "unreachable" when none does. */
  openSpaceView(addresses: string[]): Promise<string>
  closeSpaceView(address: string): Promise<void>
  openLogs(): Promise<boolean>
  diagnostics(): Promise<DiagnosticsReport | null>
  updateState(): Promise<UpdateState | null>
  checkForUpdates(): Promise<UpdateState | null>
  /** For after the window has asked the person and left the call. False when nothing is ready. */
  restartToUpdate(): Promise<boolean>
  setInCall(inCall: boolean): Promise<void>
  openAtLogin(): Promise<LoginItemState | null>
  setOpenAtLogin(on: boolean): Promise<LoginItemState | null>
  analyticsState(): Promise<AnalyticsState | null>
  setAnalyticsEnabled(enabled: boolean): Promise<void>
  analyticsIdentify(identity: AnalyticsIdentity | null, deviceId?: string): Promise<void>
}

export interface DesktopNotes {
  dragApp(): void
  /** An event of the window's error reports, which only the main process can send. */
  errorReport(event: unknown): void
  log(level: LogLevel, scope: string, message: string, fields?: LogFields): void
  /** The answer to `onAppQuitting`: without it every quit takes two seconds. */
  quitReady(): void
}

/** What each push carries. */
export interface DesktopPushes {
  onDeepLink: []
  onNotification: [answer: NotifyAnswer]
  onOpenSettings: []
  onPower: [event: PowerEvent]
  onAppQuitting: []
  /** This computer's bridge has failed and is started again. The reason may be empty. */
  onBridgeFailure: [reason: string]
  onUpdateState: [state: UpdateState]
}

/** Each takes a listener and returns the function that stops listening. */
export type DesktopListeners = {
  [Name in keyof DesktopPushes]: (listener: (...carried: DesktopPushes[Name]) => void) => () => void
}

export type PairingStatus =
  { status: 'unpaired' } | { status: 'paired'; machineId: string | null } | { status: 'unknown'; error: string }

export const POWER_EVENTS = ['suspend', 'resume', 'lock-screen', 'unlock-screen', 'shutdown'] as const
export type PowerEvent = (typeof POWER_EVENTS)[number]

export interface ScreenSource {
  id: string
  name: string
  kind: 'screen' | 'window'
  /** A PNG data address. */
  thumbnail: string | null
  refreshRate: number | null
}

export interface DiagnosticsReport {
  version: string
  /** The desktop shell with its version. */
  shell: string
  chrome: string
  platform: string
  arch: string
  osVersion: string
  packaged: boolean
  logsDir: string
  uptimeSeconds: number
  /** The latest warnings and errors of the app's log, oldest first. */
  recent: string[]
}

/** What an ordinary browser finds as `varloCommands`, when the app has no display to open a window on. */
export type DesktopCommands = Pick<DesktopConstants & DesktopRequests, 'platform' | 'bridgeCommand' | 'bridgeCli'>

declare global {
  var varlo: Desktop | undefined
  var varloCommands: DesktopCommands | undefined
}
