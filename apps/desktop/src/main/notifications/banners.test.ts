import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { describe, expect, it } from 'vitest'
import { readLog } from '../../../../../stand-ins/testing'
import { type MessageRequest, type NeedsRequest, type NotifyAnswer, notifySpec } from '../../shared/notifySpec'
import type { Banner } from '../shell/desktopShell'
import { type BannerOptions, Banners } from './banners'
import { parseLiveKeys, parseNotifyRequest } from './notifyRequests'

const NEEDS: NeedsRequest = {
  kind: 'needs',
  id: 'n',
  who: 'Claude',
  task: 'Tides',
  text: 'rm x',
  canAllow: true,
  runId: 'r',
}
const MESSAGE: MessageRequest = {
  kind: 'message',
  id: 'm',
  who: 'Ana',
  where: '#general',
  text: ' hi\n there ',
  direct: false,
  reason: 'mention',
  channelId: 'c',
  messageId: 'm',
}
const PAIR = { kind: 'pair', id: 'p', who: 'Bo', text: 'Are you there?', pairId: 'p' } as const
const WHEEL = { kind: 'wheel', id: 'w', terminal: 'zsh', machine: 'Studio', terminalId: 't' } as const

function desktop(options?: Partial<BannerOptions>) {
  const shown: Banner[] = []
  const closed: number[] = []
  const answers: NotifyAnswer[] = []
  const banners = new Banners({
    shell: {
      canNotify: () => true,
      notify(banner) {
        const index = shown.push(banner) - 1
        return () => closed.push(index)
      },
    },
    platform: 'linux',
    iconFile: undefined,
    isQuiet: false,
    eventLog: undefined,
    onAnswer: (answer) => answers.push(answer) > 0,
    ...options,
  })
  return { banners, shown, closed, answers }
}

it.each([
  [MESSAGE, 'darwin', { title: 'Ana mentioned you', subtitle: '#general', body: 'hi there' }],
  [
    { ...MESSAGE, direct: true, reason: 'direct', text: '' },
    'win32',
    { title: 'Ana', body: 'Direct message\nSent an attachment' },
  ],
  [{ ...NEEDS, text: 'x'.repeat(500) }, 'linux', { title: 'Claude needs you', body: `Tides\n${'x'.repeat(119)}…` }],
  [PAIR, 'linux', { title: 'Bo', body: 'Pair\nAre you there?' }],
  [WHEEL, 'darwin', { title: 'You have control', body: "You're in control of zsh on Studio." }],
] as const)('words banner %#', (request, platform, words) => {
  expect(notifySpec(request, platform)).toMatchObject(words)
})

it.each([
  ['Allow Bash? npm test > log 2>&1 && ls', true],
  [`ls ${'x'.repeat(118)}`, false],
  ['ls\nrm x', false],
  ['ls  x', false],
  [String.raw`ls \u202Ex`, false],
  ['cat \u05D0>\u05D1', false],
  ['cat a <b> c', false],
])('offers Allow only beside a command that shows whole, as it runs (%#)', (text, isOffered) => {
  expect(notifySpec({ ...NEEDS, text }, 'linux').buttons.some(({ choice }) => choice === 'allow')).toBe(isOffered)
})

describe('a request from the window', () => {
  it.each([
    { ...NEEDS, id: 'x'.repeat(201) },
    { ...NEEDS, runId: undefined },
    { ...NEEDS, promptId: '' },
    { ...MESSAGE, reason: 'gossip' },
    { ...MESSAGE, direct: 'true' },
    { ...PAIR, pairId: '' },
    { ...WHEEL, machine: 7 },
  ])('is refused when malformed (%#)', (request) => {
    expect(parseNotifyRequest(request)).toBeUndefined()
  })

  it('keeps only its own fields, with long texts cut', () => {
    expect(parseNotifyRequest({ ...NEEDS, text: 'x'.repeat(5000), more: 1 })).toEqual({
      ...NEEDS,
      text: 'x'.repeat(500),
    })
    expect([MESSAGE, PAIR, WHEEL].map(parseNotifyRequest)).toEqual([MESSAGE, PAIR, WHEEL])
    expect([['a', ''], Array(5001).fill('a'), ['a']].map(parseLiveKeys)).toEqual([undefined, undefined, ['a']])
  })
})

it('shows only messages while the person is in the window', () => {
  const { banners, shown } = desktop()
  for (const request of [NEEDS, WHEEL, MESSAGE, PAIR]) banners.notify(request, 's', true)
  expect(shown.map(({ group }) => group)).toEqual(['message', 'pair'])
})

it('lets "Allow" answer once, and only for the request that is still shown', () => {
  const { banners, shown, closed, answers } = desktop()
  const newer = { ...NEEDS, promptId: 'p2' }
  banners.notify(NEEDS, 's', false)
  banners.notify(newer, 's', false)
  shown[0]?.onClose?.()
  for (const index of [0, 1, 1]) shown[index]?.onClick?.(0)
  expect([closed, answers]).toEqual([[0], [{ choice: 'allow', request: newer, session: 's' }]])
})

it('keeps the answers that came while no window listened for the next one', () => {
  let isOpen = false
  const heard: NotifyAnswer[] = []
  const { banners, shown } = desktop({ onAnswer: (answer) => isOpen && heard.push(answer) > 0 })
  for (const request of [NEEDS, MESSAGE]) banners.notify(request, 'closed', false)
  for (const banner of shown) banner.onClick?.(0)
  isOpen = true
  for (const session of ['new', 'later']) banners.reconcile(session, [NEEDS.id])
  expect(heard).toMatchObject([
    { choice: 'allow', request: NEEDS, session: 'new' },
    { request: MESSAGE, session: 'new' },
  ])
})

it('can still take away a toast that timed out, but forgets one that was dismissed', () => {
  const { banners, shown, closed } = desktop()
  for (const id of ['a', 'b']) banners.notify({ ...NEEDS, id }, 's', false)
  shown[0]?.onClose?.('timedOut')
  shown[1]?.onClose?.('userCanceled')
  for (const id of ['a', 'b']) banners.dismiss(id)
  expect(closed).toEqual([0])
})

it('passes live banners to a new owner and closes the rest', () => {
  const { banners, closed } = desktop()
  for (const id of ['live', 'stale']) banners.notify({ ...NEEDS, id }, 'old', false)
  banners.reconcile('new', ['live'])
  banners.endSession('old')
  expect(closed).toEqual([1])
  banners.endSession('new')
  expect(closed).toEqual([1, 0])
})

it('shows nothing in a quiet run, and writes down what it would have done', () => {
  const eventLog = join(temporaryFolder(), 'events')
  const { banners, shown } = desktop({ isQuiet: true, eventLog })
  banners.notify(NEEDS, 's', true)
  banners.notify(NEEDS, 's', false)
  banners.dismiss(NEEDS.id)
  banners.showTest()
  expect(readLog<{ event: string }>(eventLog).map(({ event }) => event)).toEqual([
    'show',
    'show',
    'closed',
    'dismiss',
    'closed',
  ])
  expect(shown).toEqual([])
})
