import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { shQuoteIfNeeded } from '@varlo/protocol/quoting'
import { installMcp, installSkill, skillDir, skillState } from '@varlo/zozu-client/agentSetup'
import { mcpProgram } from '@varlo/zozu-client/self'
import { SITE_ORIGIN } from '../../shared/buildSettings'
import type { AgentSetupState, CommandPlatform, McpAnswer, McpHarness, SkillTarget } from '../../shared/commandsSpec'
import { cliDeps } from './cliDeps'

export interface AgentDeps {
  platform: CommandPlatform
  binDir: string
  appImage: boolean
  skills: string
  env: NodeJS.ProcessEnv
  shellPath(): Promise<string[] | null>
}

export function agentDeps(launchers: string | undefined): AgentDeps | undefined {
  const deps = cliDeps(launchers)
  if (!deps) return undefined
  const unix = deps.platform === 'win32' ? undefined : deps
  return {
    platform: deps.platform,
    binDir: deps.launchers,
    appImage: unix?.appImage ?? false,
    skills: join(dirname(deps.launchers), 'skills'),
    env: { ...process.env, HOME: process.env.HOME || homedir() },
    shellPath: async () => unix?.shellPath() ?? null,
  }
}

export async function readAgentSetup({ platform, skills, env }: AgentDeps): Promise<AgentSetupState> {
  const home = env.HOME || env.USERPROFILE
  async function read(target: SkillTarget) {
    const folder = skillDir(target, env)
    const path = home && folder.startsWith(home + sep) ? `~${folder.slice(home.length)}` : folder
    return { state: await skillState(target, skills, env), path }
  }
  const [claude, codex] = await Promise.all([read('claude'), read('codex')])
  return { platform, skills: { claude, codex } }
}

export async function installAgentSkill(deps: AgentDeps, target: SkillTarget): Promise<AgentSetupState> {
  await installSkill(target, deps.skills, deps.env)
  return readAgentSetup(deps)
}

export async function addMcpServer(deps: AgentDeps, harness: McpHarness): Promise<McpAnswer> {
  if (deps.appImage) {
    throw new Error(
      `The AppImage opens from a new temporary folder each time, so a harness can't keep a path to its varlo-mcp. Install the .deb${SITE_ORIGIN ? ` from ${SITE_ORIGIN}/download` : ''} to add it.`,
    )
  }
  // The harness is found where the person's own terminal finds it.
  const folders = await deps.shellPath()
  const env = { ...deps.env, ...(folders && { PATH: folders.join(':') }) }
  const { command } = await installMcp(harness, mcpProgram({ VARLO_BIN_DIR: deps.binDir }, deps.platform), env)
  return { harness, command: command.map(shQuoteIfNeeded).join(' ') }
}
