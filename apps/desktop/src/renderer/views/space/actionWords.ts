import type { SpaceAction } from '@varlo/protocol'

const SHOWN_CHARACTERS = 40

const KEY_LABEL = new Map(
  Object.entries({
    ...{ ctrl: 'Ctrl', control: 'Ctrl', cmd: 'Cmd', meta: 'Cmd', alt: 'Alt', shift: 'Shift' },
    ...{ enter: 'Enter', escape: 'Esc', esc: 'Esc', tab: 'Tab' },
  }),
)

const ACTION_FAIL_TEXT = new Map([
  ['not_driver', "it wasn't in control"],
  ['space_not_shared', "the Space wasn't shared"],
  ['space_stopped', "the Space wasn't running"],
  ['unreachable', "Cua couldn't reach the Space"],
  ['invalid_action', 'not a valid action'],
])

export function describeAction(action: SpaceAction): string {
  switch (action.kind) {
    case 'screenshot':
      return 'took a screenshot'
    case 'click': {
      const verb = action.count === 2 ? 'double-clicked' : action.button === 'right' ? 'right-clicked' : 'clicked'
      return `${verb} at ${point(action)}`
    }
    case 'move':
      return `moved to ${point(action)}`
    case 'scroll':
      if (action.dy === 0) return action.dx > 0 ? 'scrolled right' : 'scrolled left'
      return action.dy > 0 ? 'scrolled down' : 'scrolled up'
    case 'key':
      return `pressed ${action.keys.map(keyLabel).join('+')}`
    case 'type': {
      const characters = [...action.text]
      return `typed “${characters.slice(0, SHOWN_CHARACTERS).join('')}${characters.length > SHOWN_CHARACTERS ? '…' : ''}”`
    }
  }
}

export function failText(error = ''): string {
  return ACTION_FAIL_TEXT.get(error) ?? (error || 'it failed')
}

function point({ x, y }: { x: number; y: number }): string {
  return `${Math.round(x)}, ${Math.round(y)}`
}

function keyLabel(key: string): string {
  return KEY_LABEL.get(key.toLowerCase()) ?? (key.length === 1 ? key.toUpperCase() : key)
}
