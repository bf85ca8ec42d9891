// @vitest-environment jsdom
import { act, render, renderHook, screen } from '@testing-library/react'
import type { SpaceAction } from '@varlo/protocol'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { SpaceGrant } from '../../lib/room/records'
import { ANA, BEN } from '../../lib/work/testing'
import { describeAction } from './actionWords'
import { SpaceScreen } from './SpaceScreen'
import { SpaceStage } from './SpaceStageArea'
import type { ScreenInputs } from './screenInputs'
import { needsView, stageOf } from './spaceStage'
import { useForward } from './useForward'

const running = { status: 'live', power: 'running' } as const
const grant = (fields: Partial<SpaceGrant>): SpaceGrant => ({
  status: 'ready',
  interactive: false,
  urls: [],
  ...fields,
})

it.each([
  ['without a grant', running, null, true],
  ['when its grant has input that the viewer no longer has', running, grant({ interactive: true }), true],
  ['but not after a failure', running, grant({ status: 'failed', interactive: true }), false],
  ['nor while the Space is starting', { ...running, status: 'starting' }, null, false],
  ['nor while it is suspended', { ...running, power: 'suspended' }, null, false],
] as const)('a view is asked for %s', (_when, space, held, isAsked) => {
  expect(needsView(space, held, false)).toBe(isAsked)
})

it.each([
  ['cua_failed', "Cua didn't respond"],
  [' It broke.. ', 'It broke'],
  [undefined, 'unknown'],
])('a view that failed with %s says why', (failReason, reason) => {
  expect(stageOf(running, grant({ status: 'failed', failReason }), undefined)).toEqual({ kind: 'failed', reason })
})

it("lets the machine's person open it up once its sharer has left", () => {
  vi.stubGlobal('matchMedia', () => new EventTarget())
  onTestFinished(() => void vi.unstubAllGlobals())
  const space = { ...running, access: 'suggest', sharedBy: ANA, watching: [] }
  const inputs = { space, me: BEN.memberId, ownsMachine: true, stage: { kind: 'ended' }, suggestions: [], on: {} }
  const mayOpenUp = (members: object[]) => {
    const { getByRole, unmount } = render(<SpaceScreen {...({ ...inputs, members } as unknown as ScreenInputs)} />)
    const isOffered = !getByRole('button', { name: 'Take control' }).matches(':disabled, [aria-disabled="true"]')
    unmount()
    return isOffered
  }
  expect([mayOpenUp([ANA, BEN]), mayOpenUp([BEN])]).toEqual([false, true])
})

it('closes each forward once, also one that comes after its addresses have changed', async () => {
  const answers: ((address: string) => void)[] = []
  const closeSpaceView = vi.fn(async () => {})
  vi.stubGlobal('varlo', { openSpaceView: () => new Promise((resolve) => answers.push(resolve)), closeSpaceView })
  onTestFinished(() => void vi.unstubAllGlobals())
  const view = renderHook((urls: string[]) => useForward(urls, 0), { initialProps: ['old'] })
  view.rerender(['new'])
  await act(async () => answers[1]?.('second'))
  await act(async () => answers[0]?.('first'))
  view.rerender(['new'])
  expect(view.result.current).toEqual({ frameUrl: 'second' })
  await act(async () => view.unmount())
  expect(closeSpaceView.mock.calls).toEqual([['first'], ['second']])
})

it('takes away a page that floods the window, until the person tries again', async () => {
  const props = { name: 'Staging', isDriver: false, driverName: undefined, onRetry: () => {} }
  const showing = (frameUrl: string) => (
    <SpaceStage {...props} stage={{ kind: 'ready', frameUrl, interactive: false }} />
  )
  const { container, rerender } = render(showing('about:blank#first'))
  const source = container.querySelector('iframe')?.contentWindow ?? null
  const send = (count: number) => {
    for (let sent = 0; sent < count; sent++) window.dispatchEvent(new MessageEvent('message', { source }))
  }
  act(() => send(50))
  expect(container.querySelector('iframe')).not.toBeNull()
  act(() => send(1))
  expect(container.querySelector('iframe')).toBeNull()
  screen.getByText("Couldn't open Space: its page sent too much to this window.")
  rerender(showing('about:blank#second'))
  expect(container.querySelector('iframe')).not.toBeNull()
})

it.each<[SpaceAction, string]>([
  [{ kind: 'click', x: 1.5, y: 2.4, count: 2, button: 'right' }, 'double-clicked at 2, 2'],
  [{ kind: 'scroll', dx: 0, dy: 0 }, 'scrolled left'],
  [{ kind: 'key', keys: ['Meta', 'shift', 'p', 'pageup'] }, 'pressed Cmd+Shift+P+pageup'],
  [{ kind: 'type', text: '😀'.repeat(41) }, `typed “${'😀'.repeat(40)}…”`],
])('puts %j into words', (action, words) => {
  expect(describeAction(action)).toBe(words)
})
