/*
 * Runs `AppWindow` against a fake shell that notes each call in one list, `steps`, so the tests
 * can check what happened and in which order. `opening` hands over a window that is already open,
 * hence the leading 'opened'. Emptying the list with `splice(0)` lets a later check see new steps
 * only.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { appMenuTemplate } from './appMenu'
import { AppWindow } from './appWindow'
import type { ShellWindow } from './shell/desktopShell'

function opening() {
  const steps: string[] = []
  function openWindow(): ShellWindow {
    let isDestroyed = false
    steps.push('opened')
    return {
      isDestroyed: () => isDestroyed,
      hasFocus: () => false,
      bringForward: () => steps.push('forward'),
      push: (channel) => steps.push(channel),
      destroy: () => {
        isDestroyed = true
      },
      reload: () => steps.push('reloaded'),
      dragFile: undefined,
    }
  }
  const window = new AppWindow({ openWindow, openOutside: async () => {} }, { startPath: '/', isQuiet: false })
  window.start({ surfaces: {}, onFailure: () => {} })
  return { window, steps }
}

it('opens Settings from the menu: in the window that is there, else once in a new one', () => {
  const { window, steps } = opening()
  const [appMenu] = appMenuTemplate({ openSettings: () => window.openSettings() })
  const settings = appMenu?.submenu?.find(({ id }) => id === 'settings')

  settings?.click?.()
  expect([steps.splice(0), window.takeOpenSettings()]).toEqual([['opened', 'forward', 'varlo.onOpenSettings'], false])

  window.destroy()
  settings?.click?.()
  // The new window gets no push. The request waits until it is taken, and taking it clears it:
  // first true, then false.
  expect([steps, window.takeOpenSettings(), window.takeOpenSettings()]).toEqual([['opened'], true, false])
})

it('comes forward anew where it was closed', () => {
  const { window, steps } = opening()
  window.destroy()
  window.bringForward()
  window.bringForward()
  // The first call only opens a window; the second finds it open and brings it forward.
  expect(steps).toEqual(['opened', 'opened', 'forward'])
})

it('loads a crashed page again: at once, and with pauses when it keeps crashing', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { window, steps } = opening()
  const reloadsWithin = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return steps.splice(0).filter((step) => step === 'reloaded').length
  }
  window.loadAgain()
  expect(reloadsWithin(0)).toBe(1)
  window.loadAgain()
  // The second crash in a row waits 2000 ms: nothing after 1999, the reload one later.
  expect([reloadsWithin(1999), reloadsWithin(1)]).toEqual([0, 1])
  // More than the 60 seconds after which a crash counts as the first again, so the next reload has
  // no pause.
  vi.advanceTimersByTime(61_000)
  window.loadAgain()
  expect(reloadsWithin(0)).toBe(1)
  window.loadAgain()
  window.destroy()
  // The pause still runs out, but finds no window to reload.
  expect(reloadsWithin(60_000)).toBe(0)
})
