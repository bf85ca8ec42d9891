import { expect, it, onTestFinished, vi } from 'vitest'
import { BACKLOG_BYTES_MAX, TerminalOutput } from './output'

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

it('holds the program back from 8 MiB until half has been sent, or the sharing ends', async () => {
  const { output, program, batches } = openOutput()
  const print = (eighths: number) => {
    for (let count = 0; count < eighths; count++) output.add('x'.repeat(BACKLOG_BYTES_MAX / 8))
    return program.isPaused
  }
  const arrive = async (count: number) => {
    for (const batch of batches.splice(0, count)) batch.arrive()
    await vi.advanceTimersByTimeAsync(0)
    return program.isPaused
  }
  expect([print(8), print(1), await arrive(4), await arrive(1), print(5)]).toEqual([false, true, true, false, true])
  output.close()
  expect(program.isPaused).toBe(false)
})
