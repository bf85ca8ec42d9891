/*
 * Pins the rules of events by example: how they are printed, filtered, resumed, chosen by options
 * and handed to a command. Many cases start from the one reply that `alert` builds, so its ids and
 * names explain the expected texts. The board cases feed snapshots in turn to one `BoardChanges`,
 * which compares each with what it saw before, so their order matters. The last block runs real
 * shell commands.
 */
import { describe, expect, it } from 'vitest'
import { durableReplayCursorForEvent, parseCursor, shouldAdvanceLocalCursor } from './cursors'
import { parseDurationMs } from './durations'
import { formatEventLine } from './eventLine'
import { matchesEventFilter } from './filters'
import { BoardChanges, type TaskCard } from './live/boardChanges'
import { alertToOccurrence, runChangeToOccurrence } from './occurrences'
import { SeenIds } from './seenIds'
import { type StreamChoices, selectStreams } from './selection'
import { stableFilterKey } from './state/scope'
import { runWakeExec } from './wakeCommand'

/**
 * `writer` is spread after the name, so it can add to the author or override it. `replyTo` is what
 * the thread filters below match as `m1`.
 */
const alert = (preview: string, name = 'Ops-Bot', writer = {}, asRun?: object) =>
  alertToOccurrence({
    ...{ seq: 7, messageId: 'm2', replyTo: 'm1', channelId: 'c1', reason: 'reply', at: 0, preview },
    channel: { kind: 'channel', label: '#general' },
    author: { memberId: 'M123', name, ...writer },
    asRun: asRun && { ...asRun },
  })

it('a line says when its writer is an agent or a run, and whose', () => {
  const agent = { kind: 'agent', addedBy: { memberId: 'M1', name: 'Ana' } }
  const lines = [
    alert('hi', 'Ana', { kind: 'person' }),
    alert('hi', 'Ana', agent),
    alert('hi', 'Ana', {}, { label: 'Codex 2' }),
  ]
  // The split drops `[addr:7] #general`. A run's label takes the place of the name, which then
  // tells whose run it is.
  expect(lines.map((line) => formatEventLine(line).split(' · ')[1])).toEqual([
    'Ana (reply): hi',
    "Ana, Ana's agent (reply): hi",
    'Codex 2, a run of Ana (reply): hi',
  ])
})

it('a line about work that an agent was given names its run', () => {
  const work = { seq: 7, runId: 'r1', title: 'Count', reason: 'given', preview: 'All of them.', at: 0 }
  expect(formatEventLine(alertToOccurrence({ ...work, author: { name: 'Ana' } }))).toBe(
    '[addr:7] run r1 "Count" · Ana (given): All of them.',
  )
})

it('durations', () => {
  // A bare number is milliseconds, units may be in either case, and 0 is a valid duration. The
  // last four give undefined: a sign, a dot without digits, an inner space and an unknown unit.
  const texts = ['1.5s', '2M', '1h', '250ms', ' 5000', '0', '-1', '1.', '1 s', '1d']
  expect(texts.map(parseDurationMs)).toEqual([1500, 120_000, 3_600_000, 250, 5000, 0, ...Array(4).fill(undefined)])
})

it('a cursor belongs to its stream and only moves forward; that of a run is saved a millisecond back', () => {
  expect(parseCursor('zozu.message.addressed', ' addr:007 ')).toBe(7)
  // These fail for different reasons: another stream's prefix, a bare number that wasn't allowed,
  // and a value that is no string.
  for (const wrong of ['addr:7', '7', 7]) expect(() => parseCursor('zozu.run.changed', wrong)).toThrow()
  // Positions are compared as numbers: as text, `addr:10` would sort before `addr:5`. An equal
  // cursor is no advance.
  expect(['addr:4', 'addr:5', 'addr:10'].map((to) => shouldAdvanceLocalCursor('addr:5', to))).toEqual([
    false,
    false,
    true,
  ])
  // Two runs can change in the same millisecond, so going on after 999 takes in all of 1000 again.
  expect(durableReplayCursorForEvent('zozu.run.changed', 'run:1000')).toBe('run:999')
})

it('the oldest seen id goes first, and one seen again counts as new', () => {
  // `e0` to `e15` fill the bound of 16. The second `e0` moves it to the end, 7 is no string and is
  // passed over, and `e16` then pushes out `e1`, by now the oldest.
  const seen = new SeenIds([...Array.from({ length: 16 }, (_, index) => `e${index}`), 'e0', 7, 'e16'], 16)
  expect(['e0', 'e1', 'e2'].map((id) => seen.has(id))).toEqual([true, false, true])
})

// `from` takes a member id written as a mention or a whole name, in any case, so `ops` doesn't
// match `Ops-Bot`. `text` needs to be only a part of the preview.
it.each([
  [{ from: '<@m123>' }, true],
  [{ from: '@OPS-BOT', text: 'DEPLOY', threadId: 'm1', reasons: ['reply'] }, true],
  [{ from: 'ops' }, false],
  [{ text: 'rollback' }, false],
  [{ threadId: 'm9' }, false],
  [{ reasons: ['mention'] }, false],
])('the filter %j lets a reply pass: %s', (filter, passes) => {
  expect(matchesEventFilter(alert('deploy done'), filter)).toBe(passes)
})

it('filters that mean the same have one key', () => {
  const filter = { from: ' @QA-Bot ', text: 'Deploy Done', reasons: ['reply', 'mention', 'reply'] }
  // Keys and reasons are sorted, the repeated reason is dropped, and case, outer spaces and the
  // `@` don't count.
  expect(stableFilterKey(filter)).toBe('{"from":"qa-bot","reasons":["mention","reply"],"text":"deploy done"}')
})

it("an event is one line, in which other people's texts can't steer the terminal", () => {
  // A run of control characters and blanks becomes one space, and the printable rest of an escape
  // sequence stays as text.
  expect(formatEventLine(alert('a\n\x1b]52;c;x\x07 \x9bb', 'Eve\x1b[2J'))).toBe(
    '[addr:7] #general · Eve [2J (reply): a ]52;c;x b',
  )
  const change = { runId: 'r1', state: 'done', stateChangedAt: 5, label: 'Build' }
  expect(formatEventLine(runChangeToOccurrence(change))).toBe('[run:5] run r1 Build → done')
})

describe('a board', () => {
  const card = (more?: Partial<TaskCard>) => ({
    taskId: 't',
    title: 'Ship',
    column: 'todo',
    state: 'none',
    createdAt: 1,
    ...more,
  })
  const waiting = card({ needs: [{ taskId: 'other', closed: false }] })
  // Six boards give five events, as the second repeats the first. The fifth also puts the old
  // title back, yet tells only of the closing.
  const boards = [[waiting], [waiting], [card()], [card({ title: 'Ship it' })], [card({ closedAt: 9 })], [card()]]
  const eventsOf = (changes: BoardChanges, all: TaskCard[][]) => all.flatMap((board) => changes.next(board, 0))

  it.each([
    [false, ['created', 'ready', 'updated', 'closed', 'reopened']],
    [true, ['ready', 'reopened']],
  ])('with readyOnly %s tells of %j', (readyOnly, changes) => {
    expect(eventsOf(new BoardChanges([], 0, readyOnly), boards).map(({ data }) => data.change)).toEqual(changes)
  })

  it.each([
    ['all tasks tells of any that is moved there', {}, ['old', 'younger', 'new']],
    ['some tasks takes those behind its edge for ones that it had no room for', { isEdge: true }, ['younger', 'new']],
  ])('that shows %s', (_what, edge, told) => {
    // With `isEdge`, a task created at 5 is no younger than the edge and counts as one that was
    // there unseen; those of 6 and 9 are told.
    const oldest = card({ taskId: 'oldest', createdAt: 5, ...edge })
    const last = card({ taskId: 'last', createdAt: 8 })
    const come = Object.entries({ old: 5, younger: 6, new: 9 }).map(([taskId, createdAt]) =>
      card({ taskId, createdAt }),
    )
    // `last` closes on this board, but with `readyOnly` that is not told.
    const next = [oldest, card({ ...last, closedAt: 9 }), ...come]
    const events = eventsOf(new BoardChanges([oldest, last], 0, true), [next])
    expect(events.map(({ data }) => data.taskId)).toEqual(told)
  })

  it('gives a task that leaves and returns a new event id', () => {
    // The empty board between is the leaving. It gives no event of its own, so the second event is
    // already the return.
    const [first, second] = eventsOf(new BoardChanges([], 7), [[card()], [], [card()]])
    expect([first?.cursor, second?.data.change, first?.eventId === second?.eventId]).toEqual([
      'task:8',
      'created',
      false,
    ])
  })
})

describe('options', () => {
  it('choose each stream once, with its own start and filter', () => {
    // `runs` and `RUNS` are one stream, and the reasons go to messages alone. `toEqual` passes
    // over filter fields that are undefined.
    const choices = { event: ['messages', 'runs', 'RUNS'], after: ['run:0042'], from: 'ana', reason: ['MENTION'] }
    expect(selectStreams(choices).map(({ name, after, filter }) => [name, after, filter])).toEqual([
      ['zozu.message.addressed', undefined, { from: 'ana', reasons: ['mention'] }],
      ['zozu.run.changed', 'run:42', { from: 'ana' }],
    ])
  })

  it.each<[StreamChoices, string]>([
    [{ event: ['messages', 'runs'], after: ['42'] }, 'With multiple streams, prefix each'],
    [{ event: ['messages', 'runs'], after: ['pair:2'] }, 'not in the selected streams'],
    [{ event: ['pair'] }, '--event pair requires --pair'],
    [{ event: ['messages', 'tasks'], stateFile: 'f' }, 'not supported with zozu.task.changed'],
    [{ runs: true, after: ['addr:5'] }, 'expected "run:<number>"'],
    [{ runs: true, thread: 'm1' }, 'only supported for zozu.message.addressed'],
    [{ after: ['1'], afterMessage: 'm1' }, 'cannot be combined with --after.'],
    [{ reason: ['mention', ''] }, 'Unknown --reason ""'],
    [{ ready: true }, 'require --tasks'],
  ])('%j are refused', (choices, words) => {
    // The code is checked too, so a complaint from the cursor parser must arrive as a usage error.
    expect(() => selectStreams(choices)).toThrow(
      expect.objectContaining({ code: 'usage', message: expect.stringContaining(words) }),
    )
  })
})

describe('a wake command', () => {
  // The bars show which variables are empty, `cat` shows the input, and the exit code 3 must be
  // reported rather than thrown.
  const SHOW = 'printf "%s|%s|%s|" "$VARLO_MESSAGE_ID" "$VARLO_EVENT_JSON_OMITTED" "$VARLO_EVENT_JSON"; cat; exit 3'

  it('gets the event as data, in its environment and on its input', async () => {
    // If the text became part of the command, the shell would run this and exit with 9.
    const event = alert('$(exit 9)')
    const json = JSON.stringify(event)
    expect(await runWakeExec(SHOW, event, process.env)).toMatchObject({ exitCode: 3, stdout: `m2||${json}|${json}\n` })
  })

  it('still starts for an event too large for the environment', async () => {
    // Linux commonly allows 128 KiB for one environment string, and this event is larger.
    const event = alert('x'.repeat(140_000))
    // The inherited value must be gone as well, or the command would take it for this event.
    const { stdout } = await runWakeExec(SHOW, event, { ...process.env, VARLO_EVENT_JSON: 'inherited' })
    expect(stdout === `m2|1||${JSON.stringify(event)}\n`).toBe(true)
  })
})
