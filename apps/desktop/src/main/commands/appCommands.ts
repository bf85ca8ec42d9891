import {
  type AppCommand,
  allCommands,
  type BridgeCliStatus,
  type CommandStatus,
  canInstall,
} from '../../shared/commandsSpec'
import { bridgeCommand } from '../bridge/launchers'
import type { CliDeps } from './cliDeps'
import { linkAll } from './macLinks'
import { unixStatus } from './unixStatus'
import { readWindowsPaths, windowsInstall, windowsStatus } from './windowsPath'

const TOOLS = ['varlo', 'varlo-mcp'] as const

export async function readAppCommands(deps: CliDeps): Promise<BridgeCliStatus> {
  const statusOf = await readPath(deps)
  const tools = await Promise.all(TOOLS.map(async (name) => ({ name, ...(await statusOf(name)) })))
  const bridge = await statusOf('varlo-bridge')
  const isPlainEnough = bridge.state === 'ours' && !bridge.relativeFirst
  const command = bridgeCommand(isPlainEnough ? undefined : deps.launchers, deps.platform)
  return { ...bridge, platform: deps.platform, command, tools }
}

export async function installAppCommands(deps: CliDeps): Promise<BridgeCliStatus> {
  const status = await readAppCommands(deps)
  const off = allCommands(status).filter(({ state }) => state !== 'ours')
  if (off.length === 0) return status
  if (!off.some(canInstall))
    throw new Error(`The app can't put ${off.map(({ name }) => name).join(' and ')} on PATH here.`)
  if (deps.platform === 'win32') await windowsInstall(deps)
  else
    await linkAll(
      deps,
      off.flatMap(({ install, launcher }) => (install?.kind === 'link' ? { ...install, launcher } : [])),
    )
  return readAppCommands(deps)
}

async function readPath(deps: CliDeps): Promise<(name: AppCommand) => Promise<CommandStatus>> {
  if (deps.platform === 'win32') {
    const paths = await readWindowsPaths(deps)
    return async (name) => windowsStatus(deps, paths, name)
  }
  const folders = (await deps.shellPath()) ?? (await deps.defaultPath())
  return (name) => unixStatus(deps, folders, name)
}
