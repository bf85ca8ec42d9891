import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { BACKLOG_BYTES_FAIR, KEPT_BYTES, ROOM_SILENCE_MS, TerminalOutput } from './output'

function openOutput() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const program = { isPaused: false }
  const batches: { seq: number; data: string; isPressing: boolean; arrive(): void }[] = []
  const room = { answers: 0, isWatched: true }
  const output = new TerminalOutput(
    {
      pause: () => Object.assign(program, { isPaused: true }),
      resume: () => Object.assign(program, { isPaused: false }),
    },
    {
      send: (batch, isPressing) => new Promise((arrive) => batches.push({ ...batch, isPressing, arrive })),
      answers: () => room.answers,
      isWatched: () => room.isWatched,
    },
  )
  return { output, program, batches, room }
}

it('sends 30 ms after the first byte, at once at 16 KiB, and the rest at its close', async () => {
  const { output, batches } = openOutput()
  output.add('a')
  vi.advanceTimersByTime(29)
  output.add('b')
  expect(batches).toEqual([])
  vi.advanceTimersByTime(1)
  batches[0]?.arrive()
  await vi.advanceTimersByTimeAsync(0)
  output.add('ü'.repeat(8192))
  output.add('\ud83d')
  output.close()
  output.add('late')
  vi.runAllTimers()
  expect(batches).toMatchObject([
    { seq: 1, data: 'ab' },
    { seq: 2, data: 'ü'.repeat(8192) },
    { seq: 3, data: '\ufffd' },
  ])
})

it('gathers what comes while the room has not answered, up to 64 KiB', async () => {
  const { output, batches } = openOutput()
  const painted = () => batches.map(({ data }) => data.length)
  for (let drawing = 0; drawing < 100; drawing++) {
    output.add('x')
    await vi.advanceTimersByTimeAsync(30)
  }
  expect(painted()).toEqual([1])
  batches[0]?.arrive()
  await vi.advanceTimersByTimeAsync(0)
  output.add('x'.repeat(65_536))
  expect(painted()).toEqual([1, 99, 65_536])
})

it('sends what nobody watches about once a second, but what follows a silence soon, and all of it to whoever comes', async () => {
  const { output, batches, room } = openOutput()
  room.isWatched = false
  const paint = async (times: number) => {
    for (let drawing = 0; drawing < times; drawing++) {
      output.add('x')
      await vi.advanceTimersByTimeAsync(100)
      for (const { arrive } of batches) arrive()
    }
    return batches.map(({ data }) => data.length)
  }
  expect(await paint(1)).toEqual([1])
  expect(await paint(32)).toEqual([1, 11, 11])
  output.flushWhenAnswered()
  expect(batches.at(-1)?.data).toHaveLength(10)
})

it('sends a typed character at once, a redraw for a key when it is whole, and what follows them as usual', async () => {
  const { output, batches } = openOutput()
  output.add('spinner')
  output.expectEcho()
  batches[0]?.arrive()
  await vi.advanceTimersByTimeAsync(0)
  output.add('a')
  batches[1]?.arrive()
  await vi.advanceTimersByTimeAsync(0)
  output.expectEcho()
  output.add('\x1b[H')
  await vi.advanceTimersByTimeAsync(1)
  output.add('b')
  await vi.advanceTimersByTimeAsync(1)
  batches[2]?.arrive()
  await vi.advanceTimersByTimeAsync(0)
  output.add('later')
  await vi.advanceTimersByTimeAsync(29)
  expect(batches).toMatchObject([
    { data: 'spinner', isPressing: false },
    { data: 'a', isPressing: true },
    { data: '\x1b[Hb', isPressing: true },
  ])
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
    return { output, program, batches, room, print, after }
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

  it('runs on while the room is silent, of which the last 2 MiB and a line about the rest are sent', async () => {
    const { output, program, batches, print, after } = flooding()
    expect([print(5, BACKLOG_BYTES_FAIR), await after(ROOM_SILENCE_MS)]).toEqual([true, false])
    const waiting = batches.length
    for (let printed = 0; printed < 10; printed++) expect(print(4, KEPT_BYTES)).toBe(false)
    // Three bytes each.
    output.add(`${'漢'.repeat(KEPT_BYTES)}\r\nlast line`)
    expect(batches).toHaveLength(waiting)

    expect(await after(0, 1)).toBe(true)
    const text = batches
      .splice(waiting - 1)
      .map(({ data }) => data)
      .join('')
    expect(text).toMatch(/^\x18\x1b\[m\r\n\[The room was out of reach: earlier output is missing here\.]\r\n/)
    expect(text.endsWith('漢漢\r\nlast line')).toBe(true)
    expect(Buffer.byteLength(text)).toBeLessThan(KEPT_BYTES + 100)

    output.close()
    expect([program.isPaused, vi.getTimerCount()]).toEqual([false, 0])
  })
})
