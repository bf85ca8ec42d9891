/*
 * Runs `BridgeChild` with real child processes: a small script plays the bridge, in a temporary
 * folder with its own pairing and log. What the script prints lands in bridge.log, which shows the
 * tests which runs began and what they were sent. Timeouts are faked while processes take real
 * time, so a test first waits for output or for a timer to appear and only then moves the clock.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it, onTestFinished, vi } from 'vitest'
import { recentLines, startLogging } from '../log/log'
import { BridgeChild } from './bridgeChild'
import { quitAfterBridge } from './quitAfterBridge'

// A bridge that never gets an answer from its room; with STUBBORN it doesn't stop when asked to either, and with FAILING
// it doesn't get that far.
const SILENT_BRIDGE = `
if (process.env.STUBBORN) process.on('SIGTERM', () => {})
console.log(process.argv.slice(2).join(' '))
process.stdin.pipe(process.stdout)
process.on('disconnect', () => process.exit(console.log('left')))
if (process.env.FAILING) process.send({ failed: 'The disk is full.' }, () => process.exit(1))
else setInterval(() => {}, 1000)`

function pairedComputer(env: Record<string, string> = {}, isDevelopment = false, platform = process.platform) {
  const folder = temporaryFolder()
  const script = join(folder, 'bridge.cjs')
  writeFileSync(script, SILENT_BRIDGE)
  writeFileSync(join(folder, 'bridge.json'), '{"token":"t"}')
  // There from the start, so that reading it before the first output doesn't throw.
  writeFileSync(join(folder, 'bridge.log'), '')
  // `env` comes last, so a test can override either default.
  for (const [name, value] of Object.entries({ VARLO_BRIDGE_HOME: folder, VARLO_NO_BRIDGE: '', ...env })) {
    vi.stubEnv(name, value)
  }
  startLogging({ logsDir: folder, isDevelopment: false })
  // `performance.now` stays real, so moving the clock doesn't make a short-lived bridge look like
  // one that ran soundly.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const failures: string[] = []
  const bridge = new BridgeChild({
    onFailure: (reason) => failures.push(reason),
    // As once an update of Node.js has deleted the one that runs the app.
    executable: process.platform === 'linux' ? '/node/24.1.0/bin/node' : process.execPath,
    scriptMode: {},
    script,
    launchers: undefined,
    isDevelopment,
    platform,
  })
  onTestFinished(async () => {
    // Goes first: `close` needs a working timeout to kill a bridge that doesn't stop when asked.
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await bridge.close()
  })
  const hasPrinted = (text: string) =>
    expect.poll(() => readFileSync(join(folder, 'bridge.log'), 'utf8'), { timeout: 20_000, interval: 5 }).toBe(text)
  return { bridge, hasPrinted, failures, log: () => readFileSync(join(folder, 'bridge.log'), 'utf8') }
}

it('gives up a pairing after 60 seconds, and starts the old bridge again', async () => {
  const { bridge, hasPrinted } = pairedComputer()
  bridge.startBridge()
  await hasPrinted('run\n')
  // One character too few, a character that isn't allowed, and one more than the longest of 64.
  // All are refused before the running bridge is stopped, so the log gains no new run.
  for (const code of ['abc', 'ab_cd', 'x'.repeat(65)]) {
    await expect(bridge.pairThisComputer(code, 'http://room')).rejects.toThrow('Invalid pairing code')
  }

  const pairing = bridge.pairThisComputer('AB-CD', 'http://room')
  await expect(bridge.pairThisComputer('EF-GH', 'http://room')).rejects.toThrow('This computer is already being paired')
  // The code shows up on a line of its own because it came through stdin, not among the arguments.
  // This wait also matters for the clock: the 60 seconds begin only once the old bridge has
  // stopped and the pairing run has been started.
  await hasPrinted('run\npair --url http://room\nAB-CD\n')
  vi.advanceTimersByTime(60_000)
  await expect(pairing).rejects.toThrow("The room didn't answer within 60 seconds")
  await hasPrinted('run\npair --url http://room\nAB-CD\nrun\n')
  // The bridge runs but can't be asked, so the count is unknown rather than 0.
  expect(await bridge.bridgeBusyTerminals()).toBeNull()
})

it("kills a bridge that doesn't stop within 10 seconds, and starts none after the quit", async () => {
  const { bridge, hasPrinted } = pairedComputer({ STUBBORN: '1' })
  bridge.startBridge()
  await hasPrinted('run\n')
  const closing = bridge.close()
  // `close` has set its kill timer by the time it returns its promise, so the clock can move at
  // once.
  vi.advanceTimersByTime(10_000)
  await closing
  bridge.startBridge()
  // A start after the quit would have logged a newer line than this exit.
  expect(recentLines(1)).toEqual([expect.stringMatching(/WARN {2}\[bridge] exited code=null signal=SIGKILL$/)])
})

it('holds a quit on Windows until the bridge has taken its leave', async () => {
  const { bridge, hasPrinted, log } = pairedComputer({}, false, 'win32')
  bridge.startBridge()
  await hasPrinted('run\n')
  const quit = vi.fn()
  const mayQuit = quitAfterBridge(bridge, quit, 'win32')
  // Asked twice while the bridge is leaving, it refuses both times, yet `quit` is called once.
  // After that the same question gets true.
  expect([mayQuit(), mayQuit()]).toEqual([false, false])
  await expect.poll(() => quit.mock.calls.length, { timeout: 20_000, interval: 5 }).toBe(1)
  expect([mayQuit(), log()]).toEqual([true, 'run\nleft\n'])
})

it('starts a bridge that fails again, with growing pauses, and tells of it once', async () => {
  const { bridge, failures, log } = pairedComputer({ FAILING: '1' })
  const runs = () => log().match(/^run$/gm)?.length
  bridge.startBridge()
  for (const [run, pauseMs] of [1000, 2000, 4000].entries()) {
    // The timer for the next start appears only after the run has exited and no other bridge was
    // found.
    await expect.poll(() => vi.getTimerCount(), { timeout: 20_000, interval: 5 }).toBe(1)
    vi.advanceTimersByTime(pauseMs - 1)
    // One millisecond before the pause ends there is still no new run: in the first round 1 run
    // after 999 ms, and the second starts at 1000.
    expect(runs()).toBe(run + 1)
    vi.advanceTimersByTime(1)
  }
  expect(failures).toEqual(['The disk is full.'])
})

it.each([
  ['in a development run', {}, true],
  ['when it is turned off', { VARLO_NO_BRIDGE: '0' }, false],
])('starts no bridge %s', async (_case, env, isDevelopment) => {
  const { bridge } = pairedComputer(env, isDevelopment)
  bridge.startBridge()
  // Without a child there is nobody to ask, so the answer is 0, not null.
  expect([recentLines(1), await bridge.bridgeBusyTerminals()]).toEqual([[], 0])
})
