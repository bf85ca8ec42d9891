import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// Never the real home folder: a test must not start or change a developer's own servers.
const USER_FILE = process.env.CLAUDE_CONFIG_DIR && join(process.env.CLAUDE_CONFIG_DIR, '.claude.json')

/** The servers of the user's scope and of the project, by name. */
export function configuredServers() {
  return { ...read(USER_FILE).mcpServers, ...read('.mcp.json').mcpServers }
}

/** `claude mcp add --scope user NAME -- WORDS` and `claude mcp remove --scope user NAME`. Answers the exit code. */
export function changeServers([verb, ...words]) {
  const [flag, scope, name, _dashes, command, ...args] = words
  if (!USER_FILE || flag !== '--scope' || scope !== 'user') return fail('Set CLAUDE_CONFIG_DIR, and pass --scope user.')
  const config = read(USER_FILE)
  const { [name]: known, ...others } = config.mcpServers ?? {}
  if (verb === 'add' && known) return fail(`MCP server ${name} already exists in user config`)
  if (verb !== 'add' && !known) return fail(`No MCP server found with name: ${name}`)
  const mcpServers = verb === 'add' ? { ...others, [name]: { type: 'stdio', command, args, env: {} } } : others
  writeFileSync(USER_FILE, JSON.stringify({ ...config, mcpServers }))
  console.log(`${verb === 'add' ? 'Added' : 'Removed'} MCP server ${name}`)
  return 0
}

function fail(why) {
  console.error(why)
  return 1
}

function read(file) {
  return file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}
