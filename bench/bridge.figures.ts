/*
 * Measures how a bridge carries terminals between a machine and the room: the delay from a key to
 * its echo, the speed of output, memory, start-up, and the time until a killed bridge counts as
 * offline. Where a comparison helps, the baseline is a bare pseudo-terminal or a lighter run of
 * the same work. The echo tests share helpers that start a `cat`, send keys as one member and
 * listen as another, so a round ends only when the key has gone all the way to a second client.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { bridgeInProcess } from '@varlo/bridge/testing/bridgeInProcess'
import { slowLine } from '@varlo/bridge/testing/slowLine'
import { teamWithBridge } from '@varlo/bridge/testing/teamWithBridge'
import { teamWithVud } from '@varlo/bridge/testing/teamWithVud'
import { redact } from '@varlo/protocol/telemetry/scrub'
import { TerminalText } from '@varlo/protocol/terminalText'
import { expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { serveBareTerminal, spawnBare } from './bareTerminal'
import { percentile, report, timeEach } from './figures'
import { residentMb } from './processes'
import { type Chunk, clientOf, follow } from './roomClients'

const KEYS = 200
/**
 * In raw mode without echo the terminal repeats nothing by itself, so the `x` that comes back was
 * written by `cat`. `ready` is printed after `stty` has ended, and so tells that the mode is set.
 */
const ECHO = 'stty raw -echo; echo ready; cat'
const MB = 1_000_000
/** As Claude Code draws while it works: its spinner, its status and the box around its prompt, ten times a second. */
const PAINTS = `while :; do for s in '·' '✢' '✳' '✶' '✻' '✽'; do printf '\\033[5A\\r%s Working on it… (esc to interrupt)\\033[K\\r\\n\\r\\n%0120d\\r\\n❯ \\033[K\\r\\n%0120d\\r\\n' "$s" 0 0; sleep 0.1; done; done`

it('echo', async () => {
  const samples = await echoThrough(await teamWithBridge(), KEYS)
  const bareMs = percentile(await bareEcho(), 95)
  const baseline = { name: 'a bare WebSocket and pseudo-terminal', value: bareMs, unit: 'ms' }
  // A ratio and not a time, so that a slower machine slows both halves: 12 ms through the room
  // over 1.5 ms bare would be 8.
  const value = percentile(samples, 95) / bareMs
  report({ name: 'Key to its echo, p95', value, unit: 'times a bare one', atMost: 12, baseline })
})

it('echo in a Vud tab', async () => {
  const team = await teamWithVud()
  const tab = await team.openTab('Echo', 'sh', '-c', ECHO)
  const shared = { machineId: team.machineId, tabRef: tab.id, access: 'watch' } as const
  const { terminalId } = await team.ana.mutation(api.vud.share, shared)
  // The tab started its command before it was shared, so this polls the terminal's text instead of
  // waiting for a print.
  await expect.poll(async () => (await team.read(terminalId)).text, { timeout: 20_000 }).toContain('ready')
  const value = percentile(await echoIn(team, terminalId, KEYS), 95)
  const baseline = { name: 'in a plain terminal', value: percentile(await echoThrough(team, KEYS), 95) }
  report({ name: 'Key to its echo in a shared Vud tab, p95', value, unit: 'ms', atMost: 60, baseline })
})

it('far room', async () => {
  const near = await farFrom(0, 0)
  const far = await farFrom(40, 6)
  const baseline = { name: 'beside nothing, with the room here', value: percentile(near.shells, 50) }
  const shell = { name: 'A new shell beside six agents, with the room 80 ms away, slowest', unit: 'ms', atMost: 1500 }
  report({ ...shell, value: Math.max(...far.shells), baseline })
  const echoed = { name: 'with the room here', value: percentile(near.echoes, 95) }
  const echo = { name: 'Key to its echo beside them, p95', unit: 'ms', atMost: 250, baseline: echoed }
  report({ ...echo, value: percentile(far.echoes, 95) })
})

it('unwatched', async () => {
  const { bridge, link, start } = await bridgeInProcess()
  await start('agent', PAINTS)
  const perHour = async () => {
    // Counts the calls of 20 seconds and scales them up: 40 of them would make 40 * 3600 / 20 =
    // 7,200 an hour.
    const before = link.sent.length
    await sleep(20_000)
    return ((link.sent.length - before) * 3600) / 20
  }
  const baseline = { name: 'watched', value: await perHour() }
  // Keeps the real clock for the replacement below, which would otherwise call itself. `now` also
  // needs `performance` as its receiver, hence the `bind`.
  const now = performance.now.bind(performance)
  // As if its start, which counts as watching, lay some minutes back.
  performance.now = () => now() + 300_000
  report({
    name: 'Calls for a working agent nobody watches',
    value: await perHour(),
    unit: 'an hour',
    atMost: 4000,
    baseline,
  })
  await bridge.close()
})

it('scrubbing', async () => {
  const word = 'a'.repeat(MB)
  const value = percentile(await timeEach(5, () => redact(word)), 50)
  report({ name: 'Scrubbing one word of 1 MB', value, unit: 'ms', atMost: 100 })
})

it('echo beside a flood', async () => {
  const team = await teamWithBridge()
  // Has to be taken before `yes` starts, as nothing in this test stops it again.
  const baseline = { name: 'alone', value: percentile(await echoThrough(team, 40), 95) }
  await team.start('yes')
  const value = percentile(await echoThrough(team, 40), 95)
  report({ name: 'Key to its echo while another terminal runs yes, p95', value, unit: 'ms', baseline })
})

it('output', async () => {
  const team = await teamWithBridge()
  // About 39.9 MB. Each line carries its own number, so lost or swapped output shows in the
  // comparison at the end.
  const text = Array.from({ length: 500_000 }, (_, line) => `${line} ${'x'.repeat(72)}\n`).join('')
  writeFileSync(join(team.bridge.folder, 'text'), text)
  // `read _` holds the file back until the `\r` below arrives, by which time the reader is already
  // following.
  const { terminalId, printed } = await team.start('stty -echo; echo ready; read _; cat text')
  await printed('ready')
  const chunks: Chunk[] = []
  const ended = follow(await clientOf(team, team.ben), terminalId, (chunk) => chunks.push(chunk))
  const [ms = 0] = await timeEach(1, () =>
    Promise.all([ended, team.ana.mutation(api.terminals.input, { terminalId, data: '\r' })]),
  )
  const received = chunks.map(({ data }) => data).join('')
  const [bareMs = 0] = await timeEach(1, () => {
    const program = spawnBare(`cat ${join(team.bridge.folder, 'text')}`)
    return new Promise((resolve) => program.onExit(resolve))
  })
  // Both speeds use the length that the reader received, so they differ by their time alone:
  // 40,000,000 characters in 4,000 ms are 10 MB/s.
  const speed = (tookMs: number) => received.length / MB / (tookMs / 1000)
  const baseline = { name: 'the pseudo-terminal alone', value: speed(bareMs) }
  report({ name: 'Output to a reader', value: speed(ms), unit: 'MB/s', atLeast: 5, baseline })
  // The numbers have to run 1, 2, 3 and on, with no gap, repeat or swap.
  expect(chunks.every(({ seq }, index) => seq === index + 1)).toBe(true)
  // The terminal turns `\n` into `\r\n` on its way out, which is undone here. Comparing first and
  // checking a boolean keeps a failure from printing both texts.
  expect(received.replaceAll('\r\n', '\n') === `ready\n${text}`).toBe(true)
})

it('memory', async () => {
  const { bridge, start } = await teamWithBridge()
  await start('yes')
  const samples: number[] = []
  // One sample a second. The limit follows from the first 20: a peak of 100 MB there allows 150 MB
  // over the whole minute.
  while (samples.length < 60) samples.push(await sleep(1000).then(() => residentMb(bridge.child.pid)))
  const baseline = { name: 'in its first 20 s', value: Math.max(...samples.slice(0, 20)) }
  const value = Math.max(...samples)
  report({ name: 'Bridge memory in a minute of yes', value, unit: 'MB', atMost: baseline.value * 1.5, baseline })
})

it('start', async () => {
  const { bridge } = await teamWithBridge()
  const samples: number[] = []
  // Each round kills the bridge of the round before and waits for its end off the clock. The
  // team's own bridge is the first to go, and its start isn't among the samples.
  for (let running = { child: bridge.child, ended: bridge.ended }; samples.length < 9; ) {
    running.child.kill()
    await running.ended
    const begun = performance.now()
    running = await bridge.run()
    samples.push(performance.now() - begun)
  }
  const bare = await timeEach(9, () => execFileSync(process.execPath, ['-e', '0']))
  const baseline = { name: 'node -e 0', value: percentile(bare, 50) }
  report({ name: 'Start until "Bridge running."', value: percentile(samples, 50), unit: 'ms', atMost: 1000, baseline })
})

it('offline', async () => {
  const { bridge, machine } = await teamWithBridge()
  // SIGKILL can't be caught, so the bridge has no chance to sign off and its silence has to be
  // noticed.
  bridge.child.kill('SIGKILL')
  // A look every 500 ms means that the figure can come out late by about that much.
  const [ms = 0] = await timeEach(1, () =>
    expect.poll(machine, { timeout: 120_000, interval: 500 }).toMatchObject({ online: false }),
  )
  report({ name: 'Killed bridge until its machine is offline', value: ms / 1000, unit: 's', atLeast: 85, atMost: 92 })
})

it('terminal text', async () => {
  // Mixes colours, line breaks and a progress text that `\r` and an erase wipe out again, so the
  // input can't simply be copied through.
  const piece = `\x1b[32m✓\x1b[0m src/some/file.test.ts ${'.'.repeat(30)} 12 ms\r\n 42%\r\x1b[K`.repeat(200)
  const speed = async (pieces: number) => {
    // One converter takes all the pieces, so a cost that grows with what it has already taken
    // shows as a lower speed for 3,000 pieces than for 300.
    const converter = new TerminalText()
    const ms = (await timeEach(pieces, () => converter.push(piece))).reduce((sum, one) => sum + one)
    return (pieces * piece.length) / MB / (ms / 1000)
  }
  const baseline = { name: 'a tenth of the input', value: await speed(300) }
  report({ name: 'Terminal output to text', value: await speed(3000), unit: 'MB/s', atLeast: 20, baseline })
})

/** Before and after two minutes of work, since a bridge that falls behind does so slowly. */
async function farFrom(delayMs: number, agents: number) {
  const team = await teamWithBridge({ through: slowLine({ delayMs }).to, limits: { slots: 99 } })
  // Nothing here stops a terminal: six agents, six shells and two echoes make 14 side by side,
  // well within the 99 slots.
  for (let agent = 0; agent < agents; agent++) await team.start(PAINTS)
  const shells: number[] = []
  const echoes: number[] = []
  // With agents there are two passes, which give 6 shells and 80 echoes. Without them a single
  // pass gives 3 and 40.
  for (const waitMs of agents ? [2000, 120_000] : [0]) {
    await sleep(waitMs)
    for (let round = 0; round < 3; round++) {
      const [ms = 0] = await timeEach(1, async () => (await team.start('echo ready; cat')).printed('ready'))
      shells.push(ms)
    }
    echoes.push(...(await echoThrough(team, 40)))
  }
  return { shells, echoes }
}

type Team = Awaited<ReturnType<typeof teamWithBridge>>

async function echoThrough(team: Team, keys: number): Promise<number[]> {
  const { terminalId, printed } = await team.start(ECHO)
  await printed('ready')
  return echoIn(team, terminalId, keys)
}

async function echoIn(team: Team, terminalId: Id<'terminals'>, keys: number): Promise<number[]> {
  const [driver, watcher] = [await clientOf(team, team.ana), await clientOf(team, team.ben)]
  let onEcho = () => {}
  // One subscription serves all the keys and isn't awaited. `ready` has no `x` in it, so seeing
  // that word again doesn't end a round.
  void follow(watcher, terminalId, ({ data }) => data.includes('x') && onEcho())
  return timeEach(keys, () => {
    // The resolver is in place before the key is sent, and the next key waits for this echo, so
    // keys don't queue behind each other.
    const echoed = new Promise<void>((resolve) => (onEcho = resolve))
    return Promise.all([echoed, driver.mutation(api.terminals.input, { terminalId, data: 'x' })])
  })
}

async function bareEcho(): Promise<number[]> {
  const socket = new WebSocket(await serveBareTerminal(ECHO))
  await once(socket, 'message')
  // The array is evaluated in order, so the listener is attached before the `x` goes out.
  const samples = await timeEach(KEYS, () => Promise.all([once(socket, 'message'), socket.send('x')]))
  socket.close()
  return samples
}
