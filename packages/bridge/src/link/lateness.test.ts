import { expect, it, onTestFinished, vi } from 'vitest'
import { Lateness } from './lateness'

const NOON = Date.UTC(2027, 0, 4, 12)
const HOUR_MS = 3_600_000

/** A bridge whose clock can be wrong, and whose room answers at once unless `isMute`. */
function bridgeAwayFrom({ isMute = false, isOld = false } = {}) {
  vi.useFakeTimers({ now: NOON })
  onTestFinished(() => void vi.useRealTimers())
  let roomIsAheadByMs = 0
  const roomTime = () => Date.now() + roomIsAheadByMs
  const askTime = vi.fn(async () => {
    if (isMute) await new Promise(() => {})
    lateness.learnTime(isOld ? null : { now: roomTime() }, Date.now())
  })
  const lateness = new Lateness(askTime)
  const write = (type: string) => ({ seq: 0, message: { v: 1, type }, writtenAt: isOld ? undefined : roomTime() })
  return {
    askTime,
    lateness,
    write,
    key: () => write('input'),
    pass: (ms: number) => void vi.advanceTimersByTime(ms),
    setRoomClock(byMs: number) {
      roomIsAheadByMs += byMs
    },
    setClock(byMs: number) {
      vi.setSystemTime(Date.now() + byMs)
      roomIsAheadByMs -= byMs
    },
    /** Which of an update's messages are late. Nobody handles them before `busyMs` have passed. */
    async arrive(rows: ReturnType<typeof write>[], busyMs = 0) {
      const judge = lateness.judgeArrival()
      vi.advanceTimersByTime(busyMs)
      const late: boolean[] = []
      for (const row of rows) {
        const judged = judge(row)
        if (isMute) await vi.advanceTimersByTimeAsync(HOUR_MS)
        late.push(await judged)
      }
      return late
    },
  }
}

it('lets all lapse that was typed before the bridge was back once one key is late, and none that was typed after', async () => {
  const { key, write, pass, arrive, askTime } = bridgeAwayFrom()
  const typed = [key()]
  pass(10_000)
  typed.push(key(), write('space_action'), write('answer_prompt'), write('interrupt_thread'))
  const onNextPage = [key()]
  pass(7000)
  expect(await arrive(typed)).toEqual([true, true, true, false, false])
  expect(askTime).toHaveBeenCalledOnce()
  pass(1)
  const typedNow = key()
  pass(8000)
  expect(await arrive([...onNextPage, write('start_terminal'), typedNow])).toEqual([true, false, false])
})

it('lets what starts, stops or tells an agent something wait for hours, and answers for 15 seconds', async () => {
  const { write, pass, arrive } = bridgeAwayFrom()
  const waits = ['start_terminal', 'stop_terminal', 'change_access', 'send_thread_message', 'from_a_newer_room'].map(
    write,
  )
  const answer = write('answer_question')
  pass(15_000)
  expect(await arrive([answer])).toEqual([false])
  pass(1)
  expect(await arrive([answer])).toEqual([true])
  pass(8 * HOUR_MS)
  expect(await arrive(waits)).toEqual(waits.map(() => false))
})

it.each([
  ['is busy for long', 0, 20_000],
  ['has a clock that was set ahead', HOUR_MS, 0],
  ['has a clock that was set back', -HOUR_MS, 0],
])('loses no key of a bridge that %s', async (_what, setByMs, busyMs) => {
  const { key, pass, setClock, arrive } = bridgeAwayFrom()
  await arrive([key()])
  const typed = [key(), key()]
  pass(10_000)
  setClock(setByMs)
  expect(await arrive(typed, busyMs)).toEqual([false, false])
  expect(await arrive([key()])).toEqual([false])
})

it('finds late keys though its clock stood still meanwhile', async () => {
  const { key, pass, setClock, arrive } = bridgeAwayFrom()
  await arrive([key()])
  pass(1000)
  const typed = [key()]
  pass(60_000)
  setClock(-61_000)
  expect(await arrive(typed)).toEqual([true])
})

it('takes keys again after late ones though the clock of the room was set back', async () => {
  const { key, pass, setRoomClock, arrive } = bridgeAwayFrom()
  const typed = [key()]
  pass(20_000)
  expect(await arrive(typed)).toEqual([true])
  setRoomClock(-HOUR_MS)
  expect(await arrive([key()])).toEqual([false])
})

it('goes by its own clock while the room gives no time, for which it waits once', async () => {
  const { key, pass, arrive, askTime } = bridgeAwayFrom({ isMute: true })
  const typed = [key(), key()]
  pass(20_000)
  expect(await arrive(typed)).toEqual([true, true])
  expect(askTime).toHaveBeenCalledOnce()
})

it('asks for the time once for all updates that had arrived, and again for the next late one', async () => {
  const { key, pass, lateness, askTime } = bridgeAwayFrom()
  const typed = [key(), key(), key()]
  pass(20_000)
  const judges = typed.map(() => lateness.judgeArrival())
  for (const [index, judge] of judges.entries()) expect(await judge(typed[index] ?? expect.unreachable())).toBe(true)
  expect(askTime).toHaveBeenCalledOnce()
  const next = key()
  pass(20_000)
  expect(await lateness.judgeArrival()(next)).toBe(true)
  expect(askTime).toHaveBeenCalledTimes(2)
})

it('takes all that an older room sends', async () => {
  const { key, pass, arrive, askTime } = bridgeAwayFrom({ isOld: true })
  const typed = [key()]
  pass(HOUR_MS)
  expect(await arrive(typed)).toEqual([false])
  expect(askTime).not.toHaveBeenCalled()
})
