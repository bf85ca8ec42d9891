// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { useStoredFlag } from './storedFlag'
import { lastTeam, rememberTeam, usePreferences } from './theme'

afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
  localStorage.clear()
})

it('preferences start from what is stored, ignore what is unknown, and show on the page at once', () => {
  localStorage.setItem('varlo.theme', 'purple')
  localStorage.setItem('varlo.density', 'spacious')
  localStorage.setItem('varlo.sounds', 'off')
  const { result } = renderHook(usePreferences)
  expect(result.current).toMatchObject({ theme: 'dark', density: 'spacious', sounds: false, notifications: true })

  act(() => result.current.setTheme('light'))
  act(() => result.current.setNotifications(false))
  expect({ ...document.documentElement.dataset }).toEqual({ theme: 'light', density: 'spacious' })
  expect({ ...localStorage }).toMatchObject({ 'varlo.theme': 'light', 'varlo.notifications': 'off' })
})

it('without storage the defaults hold, and a change lasts as long as the window', () => {
  for (const method of ['getItem', 'setItem'] as const) {
    vi.spyOn(Storage.prototype, method).mockImplementation(() => {
      throw new Error('Denied')
    })
  }
  const { result } = renderHook(usePreferences)
  act(() => result.current.setTheme('light'))
  expect(result.current).toMatchObject({ theme: 'light', density: 'compact', sounds: true })
  expect(lastTeam()).toBeUndefined()
})

it('an empty team id leaves the remembered team alone', () => {
  rememberTeam('tidewater')
  rememberTeam('')
  expect(lastTeam()).toBe('tidewater')
})

it('a stored flag takes its first value only when nothing is stored, and only "1" as yes', () => {
  const show = () => renderHook(() => useStoredFlag('varlo.folded', true)).result
  expect(show().current[0]).toBe(true)
  localStorage.setItem('varlo.folded', 'true')
  const { current } = show()
  expect(current[0]).toBe(false)
  act(() => current[1](true))
  expect(localStorage.getItem('varlo.folded')).toBe('1')
})
