import { type BridgeCliStatus, MCP_HARNESSES, SKILL_TARGETS } from '../../shared/commandsSpec'
import type { DesktopCommands } from '../../shared/desktopInterface'
import type { App } from '../app'
import { bridgeCommand, launcherDir } from '../bridge/launchers'
import { addMcpServer, agentDeps, installAgentSkill, readAgentSetup } from '../commands/agentSetup'
import { installAppCommands, readAppCommands } from '../commands/appCommands'
import { cliDeps } from '../commands/cliDeps'
import type { Launch } from '../launch'
import { log } from '../log/log'
import type { Handlers, Offer } from './gate'

/** For pages that show commands, and are no window of the app. */
export function commandsOffer(given: Launch): Offer {
  // There the person runs the bridge, in development too.
  const launch = { ...given, isDevelopment: false }
  const requests: Handlers<Pick<DesktopCommands, 'bridgeCommand' | 'bridgeCli'>> = {
    bridgeCommand: () => bridgeCommand(launcherDir(launch), process.platform, launch.ownBridgeHome),
    bridgeCli: () => readBridgeCli(launch),
  }
  return { constants: { platform: process.platform }, requests }
}

/** The app's programs on PATH, and in the hands of this computer's agents. */
export function commandRequests({ launch }: App) {
  const cli = () => cliDeps(launcherDir(launch))
  const agents = () => agentDeps(launcherDir(launch))
  let installingCli: Promise<BridgeCliStatus> | undefined

  async function installOnPath(): Promise<BridgeCliStatus> {
    const status = await installAppCommands(cli() ?? fail('Only the installed app carries the bridge'))
    const tools = Object.fromEntries(status.tools.map(({ name, state }) => [name, state]))
    log.info('bridge', 'varlo-bridge, varlo and varlo-mcp put on PATH', {
      state: status.state,
      ...tools,
      platform: status.platform,
    })
    return status
  }

  return {
    bridgeCli: () => readBridgeCli(launch),
    installBridgeCli() {
      installingCli ??= installOnPath().finally(() => {
        installingCli = undefined
      })
      return installingCli
    },
    agentSetup() {
      const deps = agents()
      return deps ? readAgentSetup(deps) : null
    },
    async installAgentSkill(given: unknown) {
      const target = SKILL_TARGETS.find((known) => known === given) ?? fail('Unknown harness')
      const setup = await installAgentSkill(agents() ?? fail('Only the installed app carries the skill.'), target)
      log.info('agent-setup', 'varlo skill installed', { target })
      return setup
    },
    async addMcpServer(given: unknown) {
      const harness = MCP_HARNESSES.find((known) => known === given) ?? fail('Unknown harness')
      const answer = await addMcpServer(agents() ?? fail('Only the installed app carries varlo-mcp.'), harness)
      log.info('agent-setup', 'varlo-mcp added', { harness })
      return answer
    },
  }
}

function readBridgeCli(launch: Launch): Promise<BridgeCliStatus> | null {
  const deps = cliDeps(launcherDir(launch))
  return deps ? readAppCommands(deps) : null
}

function fail(sentence: string): never {
  throw new Error(sentence)
}
