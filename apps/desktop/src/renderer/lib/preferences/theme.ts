import { useCallback, useLayoutEffect, useMemo, useState } from 'react'
import { setSoundsEnabled } from '../signals/sound'
import { localStore } from './storage'

// The first of each list is the default.
export const THEMES = ['dark', 'light'] as const
export const DENSITIES = ['compact', 'default', 'spacious'] as const
const SWITCH = ['on', 'off'] as const

export type Theme = (typeof THEMES)[number]
export type Density = (typeof DENSITIES)[number]

/** Choices that belong to this computer. The room never sees them. */
export interface Preferences {
  theme: Theme
  setTheme: (theme: Theme) => void
  density: Density
  setDensity: (density: Density) => void
  sounds: boolean
  setSounds: (on: boolean) => void
  notifications: boolean
  setNotifications: (on: boolean) => void
}

/** Called once for the window, which passes the value down, so that a change shows everywhere at once. */
export function usePreferences(): Preferences {
  const [theme, setTheme] = useStoredChoice('varlo.theme', THEMES)
  const [density, setDensity] = useStoredChoice('varlo.density', DENSITIES)
  const [sounds, setSounds] = useStoredChoice('varlo.sounds', SWITCH)
  const [notifications, setNotifications] = useStoredChoice('varlo.notifications', SWITCH)

  useLayoutEffect(() => {
    Object.assign(document.documentElement.dataset, { theme, density })
  }, [theme, density])
  useLayoutEffect(() => setSoundsEnabled(sounds === 'on'), [sounds])

  return useMemo(
    () => ({
      theme,
      setTheme,
      density,
      setDensity,
      sounds: sounds === 'on',
      setSounds: (on) => setSounds(on ? 'on' : 'off'),
      notifications: notifications === 'on',
      setNotifications: (on) => setNotifications(on ? 'on' : 'off'),
    }),
    [theme, setTheme, density, setDensity, sounds, setSounds, notifications, setNotifications],
  )
}

export function onboarded(): boolean {
  return localStore.read('varlo.onboarded') === 'yes'
}

export function markOnboarded(): void {
  localStore.write('varlo.onboarded', 'yes')
}

export function rememberTeam(teamId: string): void {
  if (teamId) localStore.write('varlo.team', teamId)
}

export function lastTeam(): string | undefined {
  return localStore.read('varlo.team')
}

function useStoredChoice<Value extends string>(key: string, values: readonly [Value, ...Value[]]) {
  const [value, setValue] = useState(() => {
    const stored = localStore.read(key)
    return values.find((known) => known === stored) ?? values[0]
  })
  const set = useCallback(
    (next: Value) => {
      setValue(next)
      localStore.write(key, next)
    },
    [key],
  )
  return [value, set] as const
}
