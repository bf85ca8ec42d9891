import { readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import type { Env } from '../home'
import type { ClaudeLaunch } from './harnessProcess'

const VARLO_MCP = /(^|[/\\])varlo-mcp(\.(cmd|exe|[cm]?js))?$/i
const SOURCE_MCP = /zozu-client[/\\]src[/\\]mcp\.ts$/

/** The names under which a Claude Code session knows our MCP server as a channel. `folders` begins with its own. */
export async function varloChannelNames(env: Env, folders: string[], launch: ClaudeLaunch): Promise<Set<string>> {
  const given = launch.mcpConfigs.map((value) =>
    value.startsWith('{') ? parseJson(value) : readJson(resolve(folders[0] ?? '', value)),
  )
  const configs = [...(await Promise.all(given)), ...(launch.strictMcp ? [] : await savedConfigs(env, folders))]
  const servers = configs.flatMap((config) =>
    isRecord(config) && isRecord(config.mcpServers) ? Object.entries(config.mcpServers) : [],
  )
  return new Set(servers.filter(([, entry]) => isVarloChannel(entry)).map(([name]) => name))
}

/** A `plugin:` value never counts. */
export function namesChannel(devChannels: string[], names: Set<string>): boolean {
  return [...names].some((name) => devChannels.includes(`server:${name}`))
}

/** Those of the user's, the local and the project's scope. */
async function savedConfigs(env: Env, folders: string[]): Promise<unknown[]> {
  const realFolders = await Promise.all(folders.map((folder) => realpath(folder).catch(() => folder)))
  const all = [...new Set([...folders, ...realFolders])]
  const own = await readJson(join(env.CLAUDE_CONFIG_DIR || env.HOME || homedir(), '.claude.json'))
  const projects = isRecord(own) && isRecord(own.projects) ? own.projects : {}
  const shared = await Promise.all(all.map((folder) => readJson(join(folder, '.mcp.json'))))
  return [own, ...all.map((folder) => projects[folder]), ...shared]
}

function isVarloChannel(entry: unknown): boolean {
  if (!isRecord(entry)) return false
  const words = [entry.command, ...(Array.isArray(entry.args) ? entry.args : [])].filter(
    (word) => typeof word === 'string',
  )
  const isChannel = words.includes('--channel') || (isRecord(entry.env) && entry.env.VARLO_MCP_CHANNEL === '1')
  return isChannel && words.some((word) => VARLO_MCP.test(word) || SOURCE_MCP.test(word))
}

function readJson(file: string): Promise<unknown> {
  return readFile(file, 'utf8').then(parseJson, () => undefined)
}
