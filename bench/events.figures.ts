/*
 * Times how fast an agent's tools react to a room: a tailing process, a listener that runs a
 * command for each event, and an MCP server. Each test sets up its own room with an agent, causes
 * events or calls in it, and subtracts or shows the cost of the part that isn't the tool's own.
 */
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { runShellCommand } from '@varlo/zozu-client/events/shellCommand'
import { agentInRoom, connectMcp } from '@varlo/zozu-client/testing/agentInRoom'
import { startVarlo, varloJson } from '@varlo/zozu-client/testing/commandLine'
import { it } from 'vitest'
import { percentile, report, timeEach } from './figures'

it('a mention until varlo tail prints it', async () => {
  const { env, mention } = await agentInRoom()
  const { child } = startVarlo(env, ['tail', '--after', '0'])
  // Listening for output begins before the mention is posted, so a quick line isn't missed. The
  // time covers both the post and the print.
  const untilPrinted = () => Promise.all([once(child.stdout, 'data'), mention('hello')])
  // These 20 runs are thrown away; they take in the start of the tail process.
  await timeEach(20, untilPrinted)
  const value = percentile(await timeEach(200, untilPrinted), 95)
  const baseline = { name: 'the post alone', value: percentile(await timeEach(200, () => mention('hello')), 95) }
  report({ name: 'a mention until varlo tail prints it, p95', value, unit: 'ms', atMost: 25, baseline })
})

it('listen with a full table of seen ids', async () => {
  const COUNT = 300
  const { env, file, mention } = await agentInRoom()
  const path = file('state.json')
  await timeEach(COUNT + 1, () => mention('hello'))
  // Creates the state file that is read back and refilled below.
  await varloJson(env, 'wait', '--after', '0', '--state-file', path)
  const seenEventIds = Array.from({ length: 4096 }, (_, index) => `evt_${String(index).padStart(22, '0')}`)
  // Everything else in the state stays as it was written; just the list of seen ids is replaced,
  // by 4,096 made-up ones.
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), seenEventIds }))

  const listener = startVarlo(env, [
    '--json',
    'listen',
    '--state-file',
    path,
    '--max-events',
    `${COUNT}`,
    '--exec',
    'true',
  ])
  await listener.finished
  const handled = listener.jsonLines().filter(({ type }) => type === 'handled')
  const inAllMs = Date.parse(handled.at(-1).at) - Date.parse(handled[0].at)
  // The span starts at the first handled event, so that event's own command is left out of the
  // sum. If 299 further events take 2,990 ms and their commands 1,794 ms, each costs (2,990 -
  // 1,794) / 299 = 4 ms.
  const wakingMs = handled.slice(1).reduce((sum, { durationMs }) => sum + durationMs, 0)
  const alone = percentile(await timeEach(COUNT, () => runShellCommand('true', env, '')), 50)
  report({
    name: 'varlo listen, an event above its wake command',
    value: (inAllMs - wakingMs) / (COUNT - 1),
    unit: 'ms',
    atMost: 5,
    baseline: { name: 'starting the command', value: alone },
  })
})

it('varlo-mcp', async () => {
  const { env, client } = await agentInRoom()
  // Every sample starts a new server; the calls further down share one connection, so its start
  // isn't in their times.
  const starts = await timeEach(9, async () => (await connectMcp(env)).listTools())
  report({ name: 'varlo-mcp from its start to tools/list', value: percentile(starts, 50), unit: 'ms', atMost: 600 })

  const mcp = await connectMcp(env)
  const overHttp = percentile(await timeEach(300, () => client.call('channels.list')), 50)
  const asTool = percentile(await timeEach(300, () => mcp.callTool({ name: 'channels_list' })), 50)
  const baseline = { name: 'over HTTP', value: overHttp }
  report({
    name: 'a tool call above the same call over HTTP',
    value: asTool - overHttp,
    unit: 'ms',
    atMost: 5,
    baseline,
  })
})
