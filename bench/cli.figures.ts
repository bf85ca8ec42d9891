/*
 * Times the command line as whole processes, next to a Node process that does nothing, and the
 * terminal text converter inside this process. The process tests prepare a computer's files or
 * sign-in first, so that the command finds the state it needs.
 */
import { TerminalText } from '@varlo/protocol/terminalText'
import {
  type JoinedSession,
  saveJoined,
  sessionKey,
  writeKeeperPid,
  writeWaiting,
} from '@varlo/zozu-client/joined/sessionFiles'
import { newComputer, openTidewater, VARLO } from '@varlo/zozu-client/testing/commandLine'
import { it } from 'vitest'
import { percentile, report, timeEach } from './figures'
import { NOTHING, timeProcesses } from './processes'

it('a hook with nothing waiting', async () => {
  const env = newComputer()
  // The key is made from the same session id, "bench", that the hook gets on its standard input
  // below.
  const key = sessionKey('claude-code', 'bench')
  const session = { url: 'https://room.example.com', token: 'unused', via: 'hooks', harnessPid: process.pid }
  await saveJoined(env, key, session as JoinedSession)
  // This test's own process stands in as the keeper, since it runs for as long as the hook is
  // timed.
  await writeKeeperPid(env, key, process.pid)
  await writeWaiting(env, key, 0)
  const hook = [VARLO, 'hook', 'claude', 'post-tool-use', '--home', env.VARLO_HOME]
  const [nodeMs = 0, hookMs = 0] = await timeProcesses(60, env, [NOTHING, hook], '{"session_id":"bench"}')
  // A ratio depends less on the machine than milliseconds do: 60 ms against 40 ms for bare Node is
  // 1.5.
  report({
    name: 'varlo hook claude post-tool-use',
    value: hookMs / nodeMs,
    unit: 'times node -e 0',
    atMost: 1.6,
    baseline: { name: 'node -e 0', value: nodeMs, unit: 'ms' },
  })
})

it('help and a call', async () => {
  const { ana, signIn } = await openTidewater()
  const { env } = await signIn(ana)
  const commands = [NOTHING, [VARLO, '--help'], [VARLO, 'members', 'me']]
  const [nodeMs = 0, helpMs = 0, callMs = 0] = await timeProcesses(15, env, commands)
  const baseline = { name: 'node -e 0', value: nodeMs }
  report({ name: 'varlo --help', value: helpMs, unit: 'ms', baseline })
  report({ name: 'varlo members me', value: callMs, unit: 'ms', atMost: 400, baseline })
})

it('terminal output as text', async () => {
  const chunk =
    '\x1b[32m✓\x1b[0m src/tides/table.test.ts \x1b[2m(12 tests)\x1b[22m 48ms\r\n 41%\r\x1b[K 42%\r\x1b[K'.repeat(200)
  const megabytesPerSecond = async (megabytes: number) => {
    const samples = await timeEach(5, () => {
      // Each sample has a fresh converter, and reading the text is inside the timing, so work put
      // off until then counts too.
      const converter = new TerminalText()
      while (converter.consumed < megabytes * 1e6) converter.push(chunk)
      converter.text()
    })
    // The median is in milliseconds: 32 MB in 1,600 ms is 32 / 1.6 = 20 MB/s, just enough.
    return megabytes / (percentile(samples, 50) / 1000)
  }
  // If the cost grew faster than the input, the rate on 32 MB would fall well below this one.
  const baseline = { name: 'on 2 MB', value: await megabytesPerSecond(2) }
  report({ name: 'TerminalText on 32 MB', value: await megabytesPerSecond(32), unit: 'MB/s', atLeast: 20, baseline })
})
