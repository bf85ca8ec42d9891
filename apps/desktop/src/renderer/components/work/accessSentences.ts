import type { Access } from '@varlo/protocol'
import type { IconName } from '../Icon'

export const ACCESS_ICON: Record<Access, IconName> = { watch: 'eye', suggest: 'suggest', drive: 'wheel', open: 'open' }

const SURFACE = {
  terminal: {
    thing: 'the terminal',
    touch: 'type',
    keeps: 'Your keyboard stays on at every level.',
    suggest: 'suggest commands',
    youPick: 'you decide which to run',
    theyPick: 'decides which to run',
  },
  space: {
    thing: 'the screen',
    touch: 'click or type',
    keeps: 'Your mouse and keyboard stay on at every level.',
    suggest: 'suggest actions',
    youPick: 'you decide',
    theyPick: 'decides',
  },
  thread: {
    thing: 'the thread',
    touch: 'send messages',
    keeps: 'Your message box stays on at every level.',
    suggest: 'suggest messages',
    youPick: 'you decide which to send',
    theyPick: 'decides which to send',
  },
  browser: {
    thing: 'the page',
    touch: 'click or type',
    keeps: 'Your mouse and keyboard stay on at every level.',
    suggest: 'suggest URLs',
    youPick: 'you decide which to open',
    theyPick: 'decides which to open',
  },
}

export type Surface = keyof typeof SURFACE

/** Who is in control, as the viewer sees it. */
export interface DriverSeen {
  me: boolean
  name?: string
}

/** What a level lets teammates do, told to the driver or to one of them. */
export function accessSentence(access: Access, surface: Surface, driver: DriverSeen): string {
  const { thing, touch, suggest, youPick, theyPick } = SURFACE[surface]
  const name = driver.name ?? 'whoever is in control'
  switch (access) {
    case 'watch':
      return driver.me ? `Teammates can view ${thing} only.` : `View only. You can't ${touch}.`
    case 'suggest':
      return driver.me ? `Teammates can ${suggest}, and ${youPick}.` : `You can ${suggest}, and ${name} ${theyPick}.`
    case 'drive':
      return driver.me ? 'Teammates can ask for control.' : `You can ask ${name} for control.`
    case 'open':
      return `${driver.me ? 'Anyone' : 'You'} can take control, one at a time.`
  }
}

/** The line under an access control. It tells the driver that no level limits them. */
export function accessLine(access: Access, surface: Surface, driver: DriverSeen): string {
  const sentence = accessSentence(access, surface, driver)
  return driver.me ? `${sentence} ${SURFACE[surface].keeps}` : sentence
}
