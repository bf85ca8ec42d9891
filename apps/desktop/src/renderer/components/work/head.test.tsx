// @vitest-environment jsdom
import { act, cleanup, render, renderHook, screen } from '@testing-library/react'
import type { ComponentProps } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { ANA, BEN, person } from '../../lib/work/testing'
import { AccessControl } from './AccessControl'
import { useRail } from './Rail'
import { ModeChip, ModeOptions } from './RunMode'
import { Watching } from './Watching'

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

const usable = () => screen.queryAllByRole('button').filter((one) => !one.matches(':disabled, [aria-disabled="true"]'))

it.each([
  [ANA, ['Ana'], undefined],
  [BEN, ['Ana', 'Ben'], "You're watching"],
  [ANA, ['Ben', 'Ben'], 'Ben is watching'],
  [BEN, ['Ben', 'Cy', 'Di'], 'You, Cy and Di are watching'],
  [ANA, ['Ben', 'Cy', 'Di', 'Ed'], 'Ben and 3 others are watching'],
])('with $name in control, Ana reads who else watches', (driver, names, sentence) => {
  render(<Watching watching={names.map(person)} me={ANA.memberId} driverId={driver.memberId} />)
  expect(screen.queryByText(/watching/)?.textContent).toBe(sentence)
  expect(screen.queryAllByRole('img').length).toBeLessThanOrEqual(3)
})

it.each<[string, Partial<ComponentProps<typeof AccessControl>>, string[]]>([
  ["the starter up to the machine's limit", { canOpenUp: true }, ['View', 'Suggest', 'Ask for control']],
  ["the machine's owner only downwards", { canLower: true }, ['View', 'Suggest']],
  ['nobody else', {}, []],
  ['nobody once it has ended', { canOpenUp: true, live: false }, []],
])('access can be set by %s', (_who, rights, levels) => {
  const shared = { access: 'suggest', mostOpen: 'drive', surface: 'terminal', starterLabel: 'the starter' } as const
  render(
    <AccessControl
      {...shared}
      live
      canOpenUp={false}
      canLower={false}
      driver={{ me: false }}
      onSet={() => {}}
      {...rights}
    />,
  )
  expect(usable().map((level) => level.textContent)).toEqual(levels)
  const line = screen.queryByText('You can suggest commands, and whoever is in control decides which to run.')
  expect(line !== null).toBe(rights.live ?? true)
})

it("lets the rail follow the window's width until the person folds it", () => {
  const narrow = Object.assign(new EventTarget(), { matches: true })
  vi.stubGlobal('matchMedia', () => narrow)
  const resize = (matches: boolean) => act(() => Object.assign(narrow, { matches }).dispatchEvent(new Event('change')))
  const { result } = renderHook(() => useRail())
  expect(result.current.open).toBe(false)
  resize(false)
  expect(result.current.open).toBe(true)
  act(() => result.current.toggle())
  resize(true)
  resize(false)
  expect(result.current.open).toBe(false)
})

it('keeps a mode that is ruled out in the list, with the reason', () => {
  const offered = ['approval-required', 'auto', 'full-access'] as const
  render(<ModeOptions label="Mode" value="auto" cap="auto" offered={offered} machineName="Studio" onPick={() => {}} />)
  expect(usable().map((mode) => mode.textContent)).toEqual([
    expect.stringMatching(/^Ask before/),
    expect.stringMatching(/^Approve/),
  ])
  screen.getByText('Not supported by this harness.')
  screen.getByText(/^Studio allows up to Approve safe steps itself\./)
})

it('names the mode in effect while a change is on its way', () => {
  render(<ModeChip mode="full-access" pending="approval-required" setBy={BEN} />)
  const chip = screen.getByRole('status', { name: 'Agent: Full access, changing mode', busy: true })
  expect(chip.title).toContain('Set by Ben. Changing to Ask before acting once T3 Code confirms it.')
})
