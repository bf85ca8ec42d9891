import { join, resolve } from 'node:path'
import { isCliSignInToken } from '../client/zozuClient'
import { saveConfig, zozuCredentials } from '../config'
import { cliHome, type Env } from '../home'
import { EVERYDAY_TOOLS } from './everydayTools'

/**
 * The settings that a Codex MCP server must be registered with: Codex gives it none of its own environment. A key goes
 * into a private file as `varlo login --key` saves it, never into Codex's settings or a command's words.
 */
export async function codexServerSettings(env: Env): Promise<string[]> {
  const { VARLO_MCP_TOOLS = EVERYDAY_TOOLS, VARLO_AGENT_KEY, VARLO_HOME, VARLO_URL, VARLO_ROOM_DATA } = env
  const place = { VARLO_ROOM_DATA: VARLO_ROOM_DATA && resolve(VARLO_ROOM_DATA), VARLO_MCP_TOOLS }
  const settings = VARLO_AGENT_KEY
    ? { VARLO_HOME: await saveKey(env, VARLO_AGENT_KEY), ...place }
    : { VARLO_HOME: VARLO_HOME && resolve(VARLO_HOME), VARLO_URL, ...place }
  return Object.entries(settings).flatMap(([name, value]) => (value ? [`${name}=${value}`] : []))
}

async function saveKey(env: Env, key: string): Promise<string> {
  const home = resolve(join(cliHome(env), 'codex'))
  const { url } = await zozuCredentials(env)
  await saveConfig({ VARLO_HOME: home }, isCliSignInToken(key) ? { url, signIn: key } : { url, key })
  return home
}
