/*
 * Measures what the bridge costs Claude sessions: the time of a hook that has nothing to deliver,
 * the time until an idle session hears a message, and the time and memory it takes to pass large
 * files between two runs. Each test sets up its own team and reports its slowest sample or a ratio
 * against a limit. Times of arrival come from the sessions' own `heard` records, so the two clocks
 * compared must agree.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { BRIDGE_PROGRAM } from '@varlo/bridge/testing'
import { teamWithClaude } from '@varlo/bridge/testing/teamWithClaude'
import { RUN_SAY_FILE_BYTES_MAX } from '@varlo/protocol'
import { expect, it, onTestFinished } from 'vitest'
import { percentile, report } from './figures'
import { NOTHING, residentMb, timeProcesses } from './processes'

const FILES = 5

it('a hook with nothing waiting', async () => {
  const { bridge, startClaude } = await teamWithClaude()
  const claude = await startClaude()
  await claude.type('run printf %s $VARLO_TERMINAL_SECRET')
  // The run has to be done before the hooks start, or finding it `working` afterwards wouldn't
  // show that they reached it.
  await expect.poll(claude.run, { timeout: 20_000 }).toMatchObject({ state: 'done' })
  const env = {
    VARLO_TERMINAL_REF: claude.terminalId,
    VARLO_TERMINAL_SECRET: (await claude.waitFor('ran')).stdout,
    VARLO_BRIDGE_SOCKET: bridge.socketPath,
  }
  const hook = [BRIDGE_PROGRAM, 'hook', 'PostToolUse']
  const [nodeMs = 0, hookMs = 0] = await timeProcesses(60, env, [NOTHING, hook], '{"tool_name":"Read"}')
  // A hook that reached no run would end just as well.
  await expect.poll(claude.run, { timeout: 20_000 }).toMatchObject({ state: 'working' })
  const baseline = { name: 'node -e 0', value: nodeMs, unit: 'ms' }
  report({
    name: 'varlo-bridge hook PostToolUse',
    value: hookMs / nodeMs,
    unit: 'times node -e 0',
    atMost: 1.6,
    baseline,
  })
})

it('waking', async () => {
  const claude = await (await teamWithClaude()).startClaude()
  const samples: number[] = []
  for (let round = 0; round < 20; round++) {
    // Without this wait a sample would include the rest of the previous turn.
    await claude.waitFor('idle', round)
    const writtenAt = Date.now()
    await claude.write('Hello')
    samples.push((await claude.waitFor('heard', round)).at - writtenAt)
  }
  const baseline = { name: 'median', value: percentile(samples, 50) }
  report({
    name: 'Message until an idle session wakes, slowest',
    value: Math.max(...samples),
    unit: 'ms',
    atMost: 1500,
    baseline,
  })
})

it('large files', async () => {
  const { bridge, startClaude } = await teamWithClaude()
  const [writer, reader] = [await startClaude(), await startClaude()]
  const bytes = randomBytes(RUN_SAY_FILE_BYTES_MAX)
  writeFileSync(join(writer.workspace, 'large.bin'), bytes)
  // The first entry is taken before any file is sent and serves as the baseline, so it must stay
  // at index 0. From 100 MB at the start, the limit becomes 300.
  const memory = [residentMb(bridge.child.pid)]
  const sampler = setInterval(() => memory.push(residentMb(bridge.child.pid)), 200)
  // Registered right away, so that the sampling also stops when a later step throws.
  onTestFinished(() => clearInterval(sampler))

  const seconds: number[] = []
  for (let round = 0; round < FILES; round++) {
    const typedAt = Date.now()
    await writer.type(`run varlo-bridge say --in "#general" --file large.bin '${runToken(reader.runId)}'`)
    const { at, text } = await reader.waitFor('heard', round)
    // Taken from the time of hearing, before the file is read back, so the comparison below adds
    // nothing to the sample.
    seconds.push((at - typedAt) / 1000)
    // The message heard names the received file on a line that starts with a dash. Comparing all
    // bytes keeps a quick but incomplete transfer from passing.
    expect(readFileSync(/^- (.*)$/m.exec(text)?.[1] ?? '').equals(bytes)).toBe(true)
  }
  const median = { name: 'median', value: percentile(seconds, 50) }
  report({
    name: '50 MiB from one run to another, slowest',
    value: Math.max(...seconds),
    unit: 's',
    atMost: 10,
    baseline: median,
  })
  const baseline = { name: 'before', value: memory[0] ?? 0 }
  report({
    name: `Bridge memory over ${FILES} such files`,
    value: Math.max(...memory),
    unit: 'MB',
    atMost: baseline.value + 200,
    baseline,
  })
})
