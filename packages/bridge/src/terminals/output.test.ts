import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { BACKLOG_BYTES_FAIR, BACKLOG_BYTES_MAX, ROOM_SILENCE_MS, TerminalOutput } from './output'

function openOutput() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const program = { isPaused: false }
  const batches: { seq: number; data: string; arrive(): void }[] = []
  const room = { answers: 0 }
  const output = new TerminalOutput(
    {
      pause: () => Object.assign(program, { isPaused: true }),
      resume: () => Object.assign(program, { isPaused: false }),
    },
    { send: (batch) => new Promise((arrive) => batches.push({ ...batch, arrive })), answers: () => room.answers },
  )
  return { output, program, batches, room }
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

describe('a program that prints faster than the room takes it', () => {
  function flooding() {
    const { output, program, batches, room } = openOutput()
    /** Each of these says whether the program is paused afterwards. */
    const print = (quarters: number, of: number) => {
      for (let count = 0; count < quarters; count++) output.add('x'.repeat(of / 4))
      return program.isPaused
    }
    const after = async (ms: number, arrived = 0) => {
      for (const batch of batches.splice(0, arrived)) batch.arrive()
      room.answers += arrived
      await vi.advanceTimersByTimeAsync(ms)
      return program.isPaused
    }
    return { output, program, room, print, after }
  }

  it('is held back early while the room answers, to this terminal or another, until half is sent', async () => {
    const { room, print, after } = flooding()
    expect([print(4, BACKLOG_BYTES_FAIR), print(1, BACKLOG_BYTES_FAIR)]).toEqual([false, true])
    for (const _time of [1, 2, 3]) {
      room.answers++
      expect(await after(ROOM_SILENCE_MS)).toBe(true)
    }
    expect([await after(0, 2), await after(0, 1)]).toEqual([true, false])
  })

  it('is held back over 8 MiB while the room is silent, until half is sent or it is no longer shared', async () => {
    const { output, program, print, after } = flooding()
    expect([print(1, BACKLOG_BYTES_MAX), await after(ROOM_SILENCE_MS)]).toEqual([true, false])
    expect([print(3, BACKLOG_BYTES_MAX), print(1, BACKLOG_BYTES_MAX), await after(60_000)]).toEqual([false, true, true])
    expect([await after(0, 2), await after(0, 1)]).toEqual([true, false])

    expect(print(1, BACKLOG_BYTES_FAIR)).toBe(true)
    output.close()
    expect([program.isPaused, vi.getTimerCount()]).toEqual([false, 0])
  })
})
