import { randomUUID } from 'node:crypto'
import { parseArgs } from 'node:util'
import { nameProcess } from '../shared/processName.mjs'
import { changeServers } from './mcpConfig.mjs'
import { startMcpServers } from './mcpServers.mjs'
import { Session } from './session.mjs'

const TEXT = { type: 'string' }
const { values: flags, positionals } = parseArgs({
  strict: false,
  options: {
    settings: TEXT,
    'setting-sources': TEXT,
    'session-id': TEXT,
    'permission-mode': TEXT,
    model: TEXT,
    'dangerously-load-development-channels': TEXT,
    print: { type: 'boolean', short: 'p' },
  },
})

if (flags.version) {
  console.log('0.0.0 (Claude Code stand-in)')
} else if (process.argv[2] === 'mcp') {
  process.exitCode = changeServers(process.argv.slice(3))
} else {
  nameProcess('claude')
  const session = new Session({
    sessionId: flags['session-id'] ?? randomUUID(),
    settings: flags.settings,
    sources: flags['setting-sources']?.split(',') ?? ['user', 'project', 'local'],
    asksPermission: !flags['dangerously-skip-permissions'] && flags['permission-mode'] !== 'bypassPermissions',
  })
  session.mcpServers = startMcpServers(session, flags['dangerously-load-development-channels']?.split(',') ?? [])
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => session.end(0))
  // A terminal that has gone away must not keep the last hook from running.
  process.stdout.on('error', () => {})
  await session.run(positionals.join(' '), flags.print)
}
