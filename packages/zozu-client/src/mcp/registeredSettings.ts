import { join, resolve } from 'node:path'
import { isCliSignInToken } from '../client/zozuClient'
import { saveConfig, zozuCredentials } from '../config'
import { cliHome, type Env } from '../home'
import { EVERYDAY_TOOLS } from './everydayTools'

/**
 * The settings that an MCP server must be registered with. Codex gives it none of its own environment. To Claude Code we
 * leave that, but an agent's key must stay with it in sessions that know nothing of the key. Then it goes into a private
 * file as `varlo login --key` saves it, never into a harness's settings or a command's words.
 */
export async function serverSettings(harness: 'claude' | 'codex', env: Env): Promise<string[]> {
  const { VARLO_MCP_TOOLS, VARLO_AGENT_KEY, VARLO_HOME, VARLO_URL, VARLO_ROOM_DATA } = env
  const isCodex = harness === 'codex'
  if (!isCodex && !VARLO_AGENT_KEY) return []
  const place = {
    VARLO_ROOM_DATA: VARLO_ROOM_DATA && resolve(VARLO_ROOM_DATA),
    VARLO_MCP_TOOLS: VARLO_MCP_TOOLS ?? (isCodex ? EVERYDAY_TOOLS : undefined),
  }
  const settings = VARLO_AGENT_KEY
    ? { VARLO_HOME: await saveKey(harness, env, VARLO_AGENT_KEY), ...place }
    : { VARLO_HOME: VARLO_HOME && resolve(VARLO_HOME), VARLO_URL, ...place }
  return Object.entries(settings).flatMap(([name, value]) => (value ? [`${name}=${value}`] : []))
}

async function saveKey(harness: string, env: Env, key: string): Promise<string> {
  const home = resolve(join(cliHome(env), harness))
  const { url } = await zozuCredentials(env)
  await saveConfig({ VARLO_HOME: home }, isCliSignInToken(key) ? { url, signIn: key } : { url, key })
  return home
}
