import { expect, it } from 'vitest'
import { appMenuTemplate } from './appMenu'
import { AppWindow } from './appWindow'
import type { ShellWindow } from './shell/desktopShell'

it('opens Settings from the menu: in the window that is there, else once in a new one', () => {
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
  const [appMenu] = appMenuTemplate({ openSettings: () => window.openSettings() })
  const settings = appMenu?.submenu?.find(({ id }) => id === 'settings')
  window.start({ surfaces: {}, onFailure: () => {} })

  settings?.click?.()
  expect([steps.splice(0), window.takeOpenSettings()]).toEqual([['opened', 'forward', 'varlo.onOpenSettings'], false])

  window.destroy()
  settings?.click?.()
  expect([steps, window.takeOpenSettings(), window.takeOpenSettings()]).toEqual([['opened'], true, false])
})
