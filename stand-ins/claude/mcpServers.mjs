import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { configuredServers } from './mcpConfig.mjs'

const HELLO = { protocolVersion: '2025-11-25', capabilities: {}, clientInfo: { name: 'claude-code', version: '0.0.0' } }

/** Starts each configured server as a child of the session. Gives, by name, a function that calls one of its tools. */
export function startMcpServers(session, devChannels) {
  const servers = Object.entries(configuredServers())
  return new Map(servers.map(([name, entry]) => [name, start(session, entry, devChannels.includes(`server:${name}`))]))
}

function start(session, { command, args, env }, isLoadedAsChannel) {
  const child = spawn(command, args, {
    env: { ...process.env, ...session.env, ...env },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  process.once('exit', () => child.kill('SIGINT'))
  const answers = new Map()
  let isChannel = false
  const send = (message) => child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  const ask = (method, params) =>
    new Promise((answered) => send({ id: answers.set(answers.size + 1, answered).size, method, params }))

  createInterface({ input: child.stdout }).on('line', (line) => {
    const { id, result, method, params } = JSON.parse(line)
    answers.get(id)?.(result)
    // What a server pushes that isn't loaded as a channel is dropped without a word.
    if (method === 'notifications/claude/channel' && isChannel) session.wake('channel', params.content)
  })

  async function shakeHands() {
    await ask('server/discover', {})
    const { capabilities } = await ask('initialize', HELLO)
    isChannel = isLoadedAsChannel && capabilities.experimental?.['claude/channel'] !== undefined
    send({ method: 'notifications/initialized' })
    await ask('tools/list', {})
  }

  const ready = shakeHands()
  return (name, input) => ready.then(() => ask('tools/call', { name, arguments: input }))
}
