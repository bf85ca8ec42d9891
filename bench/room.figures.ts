import { execFileSync } from 'node:child_process'
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { readLocalRoom } from '@varlo/room-host/localRoom'
import { startTestHost, type TestHost } from '@varlo/room-host/testing'
import type { ConvexClient } from 'convex/browser'
import { it, onTestFinished } from 'vitest'
import { api } from '../packages/room-host/test/fixture/server'
import { connectClient, startFixtureHost } from '../packages/room-host/test/fixtureRoom'
import { percentile, report, timeEach } from './figures'

const SAMPLES = 300

it('durable mutations', async () => {
  const host = await startFixtureHost()
  const client = connectClient(host)
  const add = (text: string) => client.mutation(api.notes.add, { topic: 't', text })
  await perSecond(2000, 200, () => add('warming up'))
  const baseline = { name: 'a write and fsync each', value: await fsyncsPerSecond(host) }
  const alone = await perSecond(2000, 1, () => add('a short note'))
  report({ name: 'Durable mutations, one at a time', value: alone, unit: '/s', atLeast: 500, baseline })
  const keys = await perSecond(2000, 1, () => client.mutation(api.terminals.input, { topic: 't', text: 'k' }))
  const durable = { name: 'durable ones', value: alone }
  report({
    name: 'Keys, which wait for no disk, one at a time',
    value: keys,
    unit: '/s',
    atLeast: alone,
    baseline: durable,
  })
  const together = await perSecond(20_000, 200, () => add('a short note'))
  report({ name: 'Durable mutations, 200 in flight', value: together, unit: '/s', atLeast: 3000, baseline })
})

it('large values', async () => {
  const host = await startFixtureHost()
  const client = connectClient(host)
  const chunk = '\x1b[32m✓\x1b[0m a line of a terminal\r\n'.repeat(500).slice(0, 16 * 1024)
  const chunks = await perSecond(2000, 1, () => client.mutation(api.notes.add, { topic: 't', text: '', body: chunk }))
  const baseline = {
    name: 'a write and fsync each',
    value: ((await fsyncsPerSecond(host, chunk)) * chunk.length) / 1e6,
  }
  const value = (chunks * chunk.length) / 1e6
  report({ name: 'Chunks of 16 KiB stored, one at a time', value, unit: 'MB/s', atLeast: 5, baseline })
})

it('a large table', async () => {
  const host = await startFixtureHost()
  const writer = connectClient(host)
  const fill = () => writer.mutation(api.notes.addMany, { topic: 't', count: 1000, length: 200 })
  const fresh = { name: 'fresh', value: memoryMb(host) }
  await fill()
  const few = percentile(await timeChanges(host, writer, 't'), 50)
  for (let thousands = 1; thousands < 100; thousands++) await fill()
  const value = percentile(await timeChanges(host, writer, 't'), 50)
  const baseline = { name: 'of 1,000', value: few }
  report({ name: 'A live "latest 50" of 100,000 documents, p50', value, unit: 'ms', atMost: few * 1.5, baseline })
  const name = 'Memory of both processes with 100,000 documents'
  report({ name, value: memoryMb(host), unit: 'MB', atMost: 300, baseline: fresh })
})

it('start', async () => {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const bare = await timeEach(5, () => execFileSync(process.execPath, ['-e', '0']))
  const starts: number[] = []
  for (let count = 0; count < 5; count++) {
    await host.kill()
    starts.push(...(await timeEach(1, () => host.restart())))
  }
  const baseline = { name: 'node -e 0', value: percentile(bare, 50) }
  report({ name: 'The room from start to ready', value: percentile(starts, 50), unit: 'ms', atMost: 500, baseline })
})

async function perSecond(count: number, inFlight: number, work: () => unknown): Promise<number> {
  const start = performance.now()
  await Promise.all(Array.from({ length: inFlight }, () => timeEach(count / inFlight, work)))
  return count / ((performance.now() - start) / 1000)
}

async function fsyncsPerSecond(host: TestHost, text = 'a short note'): Promise<number> {
  const file = openSync(join(host.dataFolder, 'baseline'), 'w')
  const rate = await perSecond(SAMPLES, 1, () => {
    writeSync(file, text)
    fsyncSync(file)
  })
  closeSync(file)
  return rate
}

/** From the writer's call until a subscriber has the new "latest 50". */
async function timeChanges(host: TestHost, writer: ConvexClient, topic: string) {
  let onChange = () => {}
  const seen = () =>
    new Promise<void>((resolve) => {
      onChange = resolve
    })
  const reader = connectClient(host)
  reader.onUpdate(api.notes.latest, { topic, count: 50 }, () => onChange())
  await seen()
  const samples = await timeEach(SAMPLES, (at) =>
    Promise.all([seen(), writer.mutation(api.notes.add, { topic, text: String(at).padEnd(200, '.') })]),
  )
  await reader.close()
  return samples
}

function memoryMb({ dataFolder }: TestHost): number {
  const supervisor = readLocalRoom(dataFolder)?.pid
  const lines = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,rss='], { encoding: 'utf8' }).trim().split('\n')
  const processes = lines.map((line) => line.trim().split(/\s+/).map(Number))
  const own = processes.filter(([pid, parent]) => pid === supervisor || parent === supervisor)
  return own.reduce((sum, [, , kilobytes = 0]) => sum + kilobytes, 0) / 1024
}
