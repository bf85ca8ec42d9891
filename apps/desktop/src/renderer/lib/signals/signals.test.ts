import { describe, expect, it } from 'vitest'
import type { NotifyAnswer } from '../../../shared/notifySpec'
import type { AddressedAlert, ChannelId, ControlRequest, DrivenTerminal, Reading, Run } from '../room/records'
import { ANA, aRow, aRun, asking, BEN } from '../room/testing'
import { messageNotices } from './messageSignals'
import { bannerAction, changes, reasonFor, snapshot } from './signals'

/** The room as Ana's window sees it. Something is always left to settle. */
function seeing(runs: Run[], driver?: object, hasChangedHands = true, requests: ControlRequest[] = []) {
  const terminals = driver === ANA ? [{ terminalId: 'terminal', title: 'bash', hasChangedHands } as DrivenTerminal] : []
  return snapshot(
    { needsYou: [aRow(runs)], working: [], done: [], proposals: [] },
    terminals,
    requests,
    ANA.memberId,
    0,
  )
}

const make = asking('make')
const request = { requestId: 'request', from: BEN, title: 'Build', runId: 'run' } as unknown as ControlRequest
const sending = asking('make', { lastAnswer: { at: 0 } })

// biome-ignore format: a case to a line
it.each([
  ['work that waited before the window opened', undefined, seeing([make]), [], [], []],
  ['two runs at once', seeing([]), seeing([make, asking('ls')]), ['needs'], ['run:make', 'run:ls'], []],
  ["someone else's run", seeing([]), seeing([asking('make', { driver: BEN })]), [], [], []],
  ['a run that is being stopped', seeing([]), seeing([asking('make', { stopConfirmation: 'pending' })]), [], [], []],
  ['a newer prompt', seeing([make]), seeing([asking('ls')]), ['needs'], ['run:ls'], ['run:make']],
  ['an answer on its way', seeing([make]), seeing([sending]), [], [], ['run:make']],
  ['control received', seeing([], BEN), seeing([], ANA), ['wheel'], ['wheel:terminal'], []],
  ['control of a run that waits', seeing([], BEN), seeing([make], ANA), ['needs', 'wheel'], ['run:make'], []],
  ['control lost', seeing([], ANA), seeing([], BEN), [], [], ['wheel:terminal']],
  ['a request for control', seeing([]), seeing([], ANA, false, [request]), ['needs'], ['control:request'], []],
  ['a request answered', seeing([], ANA, false, [request]), seeing([], ANA, false), [], [], ['control:request']],
  ["a new terminal of one's own", seeing([]), seeing([], ANA, false), [], [], []],
])('signals for %s', (_what, before, after, cues, banners, dismiss) => {
  const found = changes(before, after)
  expect({ ...found, banners: found.banners.map(({ id }) => id) }).toEqual({ cues, banners, dismiss })
})

describe('Allow on a banner', () => {
  const dangerous = aRun('waiting', { prompt: { ...make.prompt, hardToUndo: true } })
  const unseen = asking('sh x', {}, 'Refresh x')
  const named = aRun('waiting', { prompt: { kind: 'approval', text: 'Allow notes_write?', promptId: 'make' } })
  const allowOn = (run: Run) =>
    ({ choice: 'allow', request: changes(seeing([]), seeing([run])).banners[0], session: 'here' }) as NotifyAnswer
  const opens = { kind: 'openRun', taskId: 'task', terminalId: 'terminal' }

  it.each([
    ['answers the approval that it showed', allowOn(make), make, { kind: 'answer', runId: 'run', promptId: 'make' }],
    ['only opens a run that asks something else by now', allowOn(make), asking('rm -r /'), opens],
    ['only opens one that was answered elsewhere', allowOn(make), sending, opens],
    ['only opens what is hard to undo', allowOn(dangerous), dangerous, opens],
    ['only opens a command that its words swallow', allowOn(unseen), unseen, opens],
    ['only opens a call that shows its name alone', allowOn(named), named, opens],
    ['is not what a click on its body means', { ...allowOn(make), choice: 'open' as const }, make, opens],
    ['does nothing after a switch of team', { ...allowOn(make), session: 'gone' }, make, { kind: 'ignore' }],
  ])('%s', (_what, answer, now, action) => {
    expect(bannerAction(answer, seeing([now]), 'here')).toEqual(action)
  })
})

it('leads from the banner to the shared browser that a teammate asks for', () => {
  const asked = { requestId: 'request', from: BEN, title: 'your shared browser', channelId: 'general' }
  const now = seeing([], ANA, false, [asked as unknown as ControlRequest])
  const answer = { choice: 'open', request: changes(seeing([]), now).banners[0], session: 'here' } as NotifyAnswer
  expect(bannerAction(answer, now, 'here')).toMatchObject({ kind: 'openBrowser', channelId: 'general' })
})

it.each([
  [asking('make', {}, ' codex wants to run make '), 'Wants to run make'],
  [asking('make', {}, 'Needs a command:'), 'Needs a command: make'],
  [aRun('waiting'), 'Waiting for you'],
])("words a banner's reason", (run, reason) => {
  expect(reasonFor(run, 'Codex')).toBe(reason)
})

const reading = (facts: Partial<Reading>) => ({
  readings: new Map([['general' as ChannelId, { unread: 0, mentions: 0, ...facts } as Reading]]),
})

// biome-ignore format: a case to a line
it.each([
  ['the first page', {}, undefined, false, []],
  ['what lies past the boundary, oldest first', {}, 1, true, ['message:2', 'message:3']],
  ['the channel that is being read', { openChannelId: 'general' }, 1, false, []],
  ['that channel while nobody is there', { openChannelId: 'general', isHere: false }, 2, true, ['message:3']],
  ['what was read by then on another computer', reading({ lastAt: 3 }), 1, false, []],
  ['only the newest, where one is left unread', reading({ lastAt: 3, unread: 5, mentions: 1 }), 1, true, ['message:3']],
  ['an edit that names the person in an old message', reading({ lastAt: 2 }), 1, true, ['message:3']],
  ['a person who wants no sounds', { sounds: false }, 2, false, ['message:3']],
  ['a person who wants no banners', { banners: false }, 2, true, []],
])('notices messages: %s', (_what, watch, boundary, cue, banners) => {
  const place = { reason: 'mention', channelId: 'general', channel: { label: '#general' }, author: BEN }
  const page = [3, 2, 1].map((seq) => ({ seq, at: seq, messageId: `${seq}`, ...place }) as unknown as AddressedAlert)
  const notices = messageNotices(page, { isHere: true, sounds: true, banners: true, ...watch }, boundary)
  expect({ ...notices, banners: notices.banners.map(({ id }) => id) }).toEqual({ cue, banners, boundary: 3 })
})
