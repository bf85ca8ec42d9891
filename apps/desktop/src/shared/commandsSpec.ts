// What the main process tells the window of the app's command-line programs, and of the agents' setup.

export const APP_COMMANDS = ['varlo-bridge', 'varlo', 'varlo-mcp'] as const
export type AppCommand = (typeof APP_COMMANDS)[number]
export type CommandPlatform = 'darwin' | 'linux' | 'win32'

export interface LinkPlan {
  kind: 'link'
  at: string
  admin: boolean
  /** The text that the old link holds. */
  replaces?: string
}

export type InstallPlan =
  | LinkPlan
  | { kind: 'user-path'; at: string }
  | { kind: 'none'; why: 'appimage' | 'package' | 'folder-not-on-path' | 'shadowed' | 'occupied'; manual?: string }

/** What a new terminal runs for one name. */
export interface CommandStatus {
  launcher: string
  /** `stale` is the launcher of another copy of the app. */
  state: 'ours' | 'stale' | 'other' | 'missing'
  found?: string
  target?: string
  /** False when only the link's place holds it. */
  runs?: boolean
  /** A relative folder comes first on PATH, so what runs depends on where the terminal stands. */
  relativeFirst?: true
  install?: InstallPlan
}

export type NamedCommandStatus = { name: AppCommand } & CommandStatus

export interface BridgeCliStatus extends CommandStatus {
  platform: CommandPlatform
  /** What the person types to run the bridge. */
  command: string
  tools: NamedCommandStatus[]
}

export function allCommands(status: BridgeCliStatus): NamedCommandStatus[] {
  return [{ name: 'varlo-bridge', ...status }, ...status.tools]
}

export function canInstall({ state, install }: CommandStatus): boolean {
  return state !== 'ours' && install !== undefined && install.kind !== 'none'
}

export const SKILL_TARGETS = ['claude', 'codex'] as const
export const MCP_HARNESSES = ['claude', 'codex', 'hermes'] as const
export type SkillTarget = (typeof SKILL_TARGETS)[number]
export type McpHarness = (typeof MCP_HARNESSES)[number]

export const AGENT_LABELS: Record<McpHarness, string> = { claude: 'Claude Code', codex: 'Codex', hermes: 'Hermes' }

export interface AgentSetupState {
  platform: CommandPlatform
  skills: Record<SkillTarget, { state: 'missing' | 'outdated' | 'current'; path: string }>
}

export interface McpAnswer {
  harness: McpHarness
  /** The command that ran, as a person would type it. */
  command: string
}
