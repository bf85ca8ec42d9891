/*
 * Drives a terminal's inbox through hook events, waiting commands, acknowledgements and notices,
 * with `claim` as a mock of the room's side. `write` makes a message wait, a hook or an
 * `inbox-wait` may be handed a claim, and `results` lists how claims were settled. Claim ids count
 * up as claims are answered, so `c2` where `c1` was due shows that the messages were claimed anew.
 * Tests that skip time make their session first and replace the clock after it, while those that
 * save files keep real timers and poll.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { serveHttp } from '../testing/httpServer'
import { sessionInProcess } from '../testing/sessionInProcess'
import { ANSWER_HINT } from './answerHints'

const handed = (varloAck: string, text: string) => ({
  varloAck,
  hookSpecificOutput: { additionalContext: expect.stringContaining(text) },
})

/**
 * Looks `setTimeout` up at each call, so it waits on the fake clock after `replaceClock` and in
 * real time otherwise.
 */
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Only these three are replaced, so promises and I/O callbacks still run by themselves between the
 * steps in time.
 */
function replaceClock(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
}

type Session = Awaited<ReturnType<typeof sessionInProcess>>

describe('a claim', () => {
  it('is delivered by its acknowledgement alone, and unsure without one', async () => {
    const { write, hook, ask, results, claim, sentOf } = await sessionInProcess()
    replaceClock()
    await write('One')
    expect(await hook('UserPromptSubmit')).toMatchObject(handed('c1', 'One'))
    expect(await hook('PostToolUse')).toEqual({})
    // Two hooks asked, but the first answer left nothing waiting, so the second hook never reached
    // the room.
    expect(claim.mock.calls).toEqual([
      [{ terminalRef: 't', how: 'next_turn', reserve: ANSWER_HINT.length + 2, maxFiles: 40 }],
    ])
    await ask('ack', { claimId: 'c1' })

    await write('Two')
    expect(await hook('PostToolUseFailure')).toMatchObject(handed('c2', 'Two'))
    // An acknowledgement with a wrong secret must not count. After 30 s the claim is settled as
    // unsure, and the correct one that follows comes too late to change that.
    await ask('ack', { claimId: 'c2', secret: 'wrong' })
    await vi.advanceTimersByTimeAsync(30_000)
    await ask('ack', { claimId: 'c2' })
    expect(await results()).toEqual(['c1 delivered next_turn', 'c2 unsure'])
    expect(sentOf('run_hearing')).toHaveLength(1)
  })

  it('is tried again after a failure, after its hook gave up, and after a notice that came meanwhile', async () => {
    const { write, hook, results, claim } = await sessionInProcess()
    await write('One')
    // A failure that is no refusal leaves the messages marked as waiting, so the next hook claims
    // again. That hook is gone already, which releases `c1`.
    claim.mockRejectedValueOnce(new Error('The room is busy.'))
    expect(await hook('PostToolUse')).toEqual({})
    expect(await hook('PostToolUse', {}, AbortSignal.abort())).toEqual({})
    // The notice arrives while the claim is under way. The empty answer must not clear the waiting
    // mark then, or "Two" would stay in the room unnoticed.
    claim.mockImplementationOnce(() => write('Two').then(() => ({ claimId: '', deliveries: [], more: false })))
    expect(await hook('PostToolUse')).toEqual({})
    expect(await hook('PostToolUse')).toMatchObject(handed('c2', '2 new messages'))
    expect(await results()).toEqual(['c1 released'])
  })

  it('at which the room fails is tried again for an idle session, less and less often', async () => {
    const { write, ask, claim } = await sessionInProcess()
    const answer = claim.getMockImplementation()
    replaceClock()
    claim.mockRejectedValue(new Error('The disk is full.'))
    const woken = ask('inbox-wait', { event: 'Stop' })
    await write('One')
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    // Pauses grow from 5 s to 60 s at most. A try every 5 s would make about 121 claims in these
    // ten minutes, and one every 60 s makes 11.
    expect(claim.mock.calls.length).toBeOneOf([11, 12, 13, 14])

    if (answer) claim.mockImplementation(answer)
    // No new notice comes, so only the pending retry can find the message, and its pause is never
    // longer than this minute.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(await woken).toMatchObject({ text: expect.stringContaining('> One') })
  })

  // A refusal ends the waiting, where other errors leave it on: a run that the room doesn't know
  // has nothing to fetch.
  const noSuchRun = { data: { code: 'not_found', message: "There's no such run on this machine." } }

  it.each([
    ['a hook has its messages', ({ hook }: Session) => hook('UserPromptSubmit')],
    ['the room refuses it', async ({ claim }: Session) => void claim.mockRejectedValue(noSuchRun)],
    ['its terminal has ended', ({ tell }: Session) => tell('stop_terminal', { terminalId: 't' })],
  ])('at which the room has failed is not tried again once %s', async (_, happens) => {
    const session = await sessionInProcess()
    const { write, ask, claim } = session
    replaceClock()
    claim.mockRejectedValueOnce(new Error('The disk is full.'))
    void ask('inbox-wait', { event: 'Stop' })
    await write('One')
    await happens(session)
    // A retry needs an idle session with a waiter. Without this second wait, the turn begun by
    // `UserPromptSubmit` would keep the count low whatever the timer did. It isn't awaited, since
    // it may stay open.
    void ask('inbox-wait', { event: 'Stop' })
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    expect(claim.mock.calls.length).toBeLessThan(4)
  })

  it('taken ahead of a hook is taken anew once the room says that its messages have changed', async () => {
    const { write, hook, tell, results } = await sessionInProcess()
    const changed = () => tell('run_messages_changed', { terminalId: 't' })
    await hook('UserPromptSubmit')
    // Nothing is held yet, so this notice must not lead to a claim.
    await changed()
    await write('One')
    await changed()
    await expect.poll(() => hook('PostToolUse'), PATIENTLY).toMatchObject(handed('c2', 'One'))
    // `c2` is with the hook by now. Only claims that nobody has taken are given back, so it must
    // not show up as released.
    await changed()
    expect(await results()).toEqual(['c1 released'])
  })

  it('that a silent room is slow to answer goes to a later hook', async () => {
    const { write, hook, claim } = await sessionInProcess()
    await write('One')
    const answer = claim.getMockImplementation()
    replaceClock()
    claim.mockImplementationOnce((request) => sleep(60_000).then(() => answer?.(request)))
    const held = hook('PostToolUse')
    // The first hook gives up after 3 s. The second gets nothing at once, because a claim is still
    // under way and a hook doesn't wait for another's.
    await vi.advanceTimersByTimeAsync(3000)
    expect([await held, await hook('PostToolUse')]).toEqual([{}, {}])
    // The answer comes at 60 s and is kept as ready, so the next hook gets `c1` without a second
    // claim.
    await vi.advanceTimersByTimeAsync(57_000)
    expect(await hook('PostToolUse')).toMatchObject(handed('c1', 'One'))
  })

  // Neighbouring seconds, 884 and 885 or 104 and 105, pin down when a kept claim stops counting as
  // held. The hook then releases it and claims again, which gives `c2`.
  it.each([
    ['holds it', true, 884, 'c1'],
    ['holds it', true, 885, 'c2'],
    ['has taken it back', false, 41, 'c2'],
    ["doesn't answer", undefined, 104, 'c1'],
    ["doesn't answer", undefined, 105, 'c2'],
  ])(
    'taken ahead of a hook, from a room that %s (%s), is after %d s handed over as %s',
    async (_, held, seconds, id) => {
      const { write, hook, link, results } = await sessionInProcess()
      replaceClock()
      if (held !== undefined) link.holdRunMessages = async () => ({ held })
      await hook('UserPromptSubmit')
      await write('One')
      await vi.advanceTimersByTimeAsync(seconds * 1000)
      expect(await hook('PostToolUse')).toMatchObject(handed(id, 'One'))
      expect(await results()).toEqual(id === 'c1' ? [] : ['c1 released'])
    },
  )

  it.each([
    ['run_say', { reserve: 0, maxFiles: 40 }],
    ['run_message_files', { reserve: ANSWER_HINT.length + 2 }],
  ] as const)('asks a room without %s for no more than it can do', async (roomLacks, asked) => {
    const { write, hook, claim } = await sessionInProcess({ roomLacks })
    await write('One')
    // The hint is left out of the text exactly when no space was reserved for it, so the two can't
    // drift apart.
    expect(JSON.stringify(await hook('PostToolUse')).includes('varlo-bridge reply')).toBe(asked.reserve > 0)
    expect(claim.mock.calls).toEqual([[{ terminalRef: 't', how: 'mid_task', ...asked }]])
  })
})

it('wakes only the newest waiter, only between turns, and lets it go with the terminal', async () => {
  const { write, hook, ask, tell, results } = await sessionInProcess()
  const older = ask('inbox-wait', { event: 'SessionStart' })
  await hook('UserPromptSubmit')
  const onWake = vi.fn()
  // `SessionStart` doesn't end the turn, so this waiter replaces the older one but has to wait for
  // `Stop`.
  const newer = ask('inbox-wait', { event: 'SessionStart' }).then(onWake)
  expect(await older).toEqual({})
  await write('One')
  expect(onWake).not.toHaveBeenCalled()
  await hook('Stop')
  await newer
  expect(onWake).toHaveBeenCalledWith({ text: expect.stringContaining('> One'), ack: 'c1' })
  await ask('ack', { claimId: 'c1' })

  const last = ask('inbox-wait')
  await hook('UserPromptSubmit')
  await write('Two')
  await tell('stop_terminal', { terminalId: 't' })
  expect(await last).toEqual({})
  // `c1` was claimed ahead during the turn as `mid_task`. Its way of delivery is set anew when it
  // is taken, hence `next_turn`. `c2` was never taken, so the terminal's end gives it back.
  expect(await results()).toEqual(['c1 delivered next_turn', 'c2 released'])
})

describe("while a message's files are saved", () => {
  async function sessionWithSlowFile() {
    const session = await sessionInProcess()
    const slow: ServerResponse[] = []
    // Holds back the tenth file, the last of the 12 that gets saved, until `finish` is called. The
    // claim thus stays unready for as long as a test needs.
    const address = await serveHttp(({ url }, response) => (url === '/9' ? slow.push(response) : response.end('x')))
    const file = { kind: 'file', mimeType: 'text/plain', size: 1 } as const
    const files = Array.from({ length: 12 }, (_, index) => ({ ...file, name: `${index}`, url: `${address}/${index}` }))
    await session.write('One', { files })
    expect(await session.hook('UserPromptSubmit')).toEqual({})
    await expect.poll(() => slow, PATIENTLY).toHaveLength(1)
    return { ...session, folder: join(session.workspace, '.varlo-zozu/files/One'), finish: () => slow[0]?.end('x') }
  }

  it('no hook waits for them, and the next one after is told where they are', async () => {
    const { hook, ask, results, folder, finish } = await sessionWithSlowFile()
    expect(await hook('PostToolUse')).toEqual({})
    finish()
    // Ten of the 12 files are saved, `0` to `9`, so `9` is the last path and two are left.
    const lastLines = `- ${join(folder, '9')}\n2 more stay in the room.`
    await expect.poll(() => hook('PostToolUse'), PATIENTLY).toMatchObject(handed('c1', lastLines))
    await ask('ack', { claimId: 'c1' })
    expect([await results(), readdirSync(folder).length]).toEqual([['c1 delivered mid_task'], 10])
  })

  it("the terminal's end gives the message back and removes them", async () => {
    const { tell, results, folder } = await sessionWithSlowFile()
    await tell('stop_terminal', { terminalId: 't' })
    // `finish` is never called here: the claim has to come back although its tenth file never
    // arrives.
    await expect.poll(results, PATIENTLY).toEqual(['c1 released'])
    await expect.poll(() => existsSync(folder), PATIENTLY).toBe(false)
  })
})

it("keeps what the run has made of a message's file when the message comes again, and when the run ends", async () => {
  const { write, hook, tell, workspace } = await sessionInProcess()
  // Taken before the spy is set, which would otherwise call itself.
  const { now } = Date
  // The clock of a file system that is another computer's may be ahead.
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 60_000)
  onTestFinished(() => void vi.restoreAllMocks())
  const url = await serveHttp((_, response) => response.end('Deer'))
  const files = [{ name: 'letter.md', kind: 'file', mimeType: 'text/plain', size: 4, url }] as const
  const folder = join(workspace, '.varlo-zozu/files')
  const letter = join(folder, 'One/letter.md')
  for (const text of ['One', 'Two']) await write(text, { files: [...files] })
  await hook('UserPromptSubmit')
  await expect.poll(() => existsSync(join(folder, 'Two/letter.md')), PATIENTLY).toBe(true)
  // Sets the edit's file time apart from the save's. "Dear" is as long as "Deer", so the size
  // can't show the change.
  await sleep(20)
  writeFileSync(letter, 'Dear')
  // The aborted hook gives `c1` back, so the same files come a second time with `c2`, from a
  // server that still sends "Deer".
  await hook('PostToolUse', {}, AbortSignal.abort())
  await expect.poll(() => hook('PostToolUse'), PATIENTLY).toMatchObject(handed('c2', letter))
  await tell('stop_terminal', { terminalId: 't' })
  // Only the edited file's folder outlives the terminal. The untouched copy under `Two` is
  // removed.
  await expect.poll(() => readdirSync(folder), PATIENTLY).toEqual(['One'])
  expect(readFileSync(letter, 'utf8')).toBe('Dear')
})
