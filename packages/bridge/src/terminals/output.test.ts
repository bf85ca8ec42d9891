import { expect, it, onTestFinished, vi } from 'vitest'
import { BACKLOG_BYTES_FAIR, BACKLOG_BYTES_MAX, ROOM_SILENCE_MS, TerminalOutput } from './output'

function openOutput() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const program = { isPaused: false }
  const batches: { seq: number; data: string; arrive(): void }[] = []
  const output = new TerminalOutput(
    {
      pause: () => Object.assign(program, { isPaused: true }),
      resume: () => Object.assign(program, { isPaused: false }),
    },
    (batch) => new Promise((arrive) => batches.push({ ...batch, arrive })),
  )
  return { output, program, batches }
}

it('sends 30 ms after the first byte, at once at 16 KiB unless that would only queue, and the rest at its close', () => {
  const { output, batches } = openOutput()
  output.add('a')
  vi.advanceTimersByTime(29)
  output.add('b')
  expect(batches).toEqual([])
  vi.advanceTimersByTime(1)
  output.add('ü'.repeat(8192))
  output.add('q'.repeat(16_384))
  output.add('\ud83d')
  output.close()
  output.add('late')
  vi.runAllTimers()
  expect(batches).toMatchObject([
    { seq: 1, data: 'ab' },
    { seq: 2, data: 'ü'.repeat(8192) },
    { seq: 3, data: `${'q'.repeat(16_384)}\ufffd` },
  ])
})

it('sends the echo of a key almost at once, and what follows it as usual', () => {
  const { output, batches } = openOutput()
  output.add('spinner')
  output.expectEcho()
  output.add('a')
  vi.advanceTimersByTime(2)
  output.add('later')
  vi.advanceTimersByTime(29)
  expect(batches.map(({ data }) => data)).toEqual(['spinner', 'a'])
})

it('holds the program back early while the room answers, and only from 8 MiB while it is silent', async () => {
  const { output, program, batches } = openOutput()
  const print = (quarters: number, of: number) => {
    for (let count = 0; count < quarters; count++) output.add('x'.repeat(of / 4))
    return program.isPaused
  }
  const after = async (ms: number, arrived = 0) => {
    for (const batch of batches.splice(0, arrived)) batch.arrive()
    await vi.advanceTimersByTimeAsync(ms)
    return program.isPaused
  }
  expect([print(4, BACKLOG_BYTES_FAIR), print(1, BACKLOG_BYTES_FAIR)]).toEqual([false, true])
  expect([await after(1500, 1), await after(1500, 1), await after(0, 1)]).toEqual([true, true, false])

  expect([print(3, BACKLOG_BYTES_FAIR), await after(ROOM_SILENCE_MS)]).toEqual([true, false])
  expect([print(3, BACKLOG_BYTES_MAX), print(1, BACKLOG_BYTES_MAX), await after(60_000)]).toEqual([false, true, true])
  output.close()
  expect(program.isPaused).toBe(false)
})
