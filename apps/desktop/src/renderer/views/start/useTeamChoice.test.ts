// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { beforeEach, expect, it } from 'vitest'
import { lastTeam, rememberTeam } from '../../lib/preferences/theme'
import type { Team } from '../../lib/room/records'
import { useTeamChoice } from './useTeamChoice'

const teams = (...names: string[]) => names.map((name) => ({ teamId: name, name }) as Team)

beforeEach(() => localStorage.clear())

it.each([
  ['the remembered team opens', 'kelp', teams('tide', 'kelp'), 'kelp'],
  ['a lone team opens in place of one that is gone', 'gone', teams('tide'), 'tide'],
  ['of several teams none opens by itself', 'gone', teams('tide', 'kelp'), undefined],
])('%s', (_what, remembered, listed, open) => {
  rememberTeam(remembered)
  const { result } = renderHook(() => useTeamChoice(listed))
  expect(result.current.current?.teamId).toBe(open)
  expect(lastTeam()).toBe(open ?? remembered)
})

it('waits for a team just joined, and falls back to the lone team only when that one is lost again', () => {
  const { result, rerender } = renderHook(useTeamChoice, { initialProps: teams('tide') })
  act(() => result.current.pick('kelp'))
  expect(result.current.current).toBeUndefined()
  rerender(teams('tide', 'kelp'))
  expect(result.current.current?.teamId).toBe('kelp')
  rerender(teams('tide'))
  expect(result.current.current?.teamId).toBe('tide')
})
