import type { SpaceAction } from '@varlo/protocol'
import { SpaceError } from './spaceHost'

const BUTTONS = { left: 'MOUSE_BUTTON_LEFT', right: 'MOUSE_BUTTON_RIGHT', middle: 'MOUSE_BUTTON_MIDDLE' }
const MODIFIERS = ['KEY_SHIFT', 'KEY_CONTROL', 'KEY_ALT', 'KEY_META']
const NAMED_KEYS = new Map(
  Object.entries({
    KEY_ENTER: ['enter', 'return'],
    KEY_TAB: ['tab'],
    KEY_SPACE: ['space'],
    KEY_BACKSPACE: ['backspace'],
    KEY_DELETE: ['delete'],
    KEY_ESCAPE: ['escape', 'esc'],
    KEY_HOME: ['home'],
    KEY_END: ['end'],
    KEY_PAGE_UP: ['pageup'],
    KEY_PAGE_DOWN: ['pagedown'],
    KEY_ARROW_UP: ['up'],
    KEY_ARROW_DOWN: ['down'],
    KEY_ARROW_LEFT: ['left'],
    KEY_ARROW_RIGHT: ['right'],
    KEY_SHIFT: ['shift'],
    KEY_CONTROL: ['ctrl', 'control'],
    KEY_ALT: ['alt', 'option'],
    KEY_META: ['meta', 'cmd', 'command', 'super', 'win'],
  }).flatMap(([code, names]) => names.map((name) => [name, code])),
)

type KeyInput = { named?: string; character?: string }

/** The daemon's method and request for a pointer or keyboard action. */
export function actionCall(action: Exclude<SpaceAction, { kind: 'screenshot' }>): { method: string; body: object } {
  if (action.kind === 'type') return { method: 'ComputerService/Keyboard', body: { type: { text: action.text } } }
  if (action.kind === 'key') return { method: 'ComputerService/Keyboard', body: keyPress(action.keys.map(keyInput)) }
  const { x, y } = action
  const position = x === undefined || y === undefined ? undefined : { x, y }
  const pointer = (what: object) => {
    return { method: 'ComputerService/Pointer', body: { target: target(action.screenshotId), ...what } }
  }
  switch (action.kind) {
    case 'click':
      return pointer({
        click: { position, button: BUTTONS[action.button ?? 'left'], count: action.count || undefined },
      })
    case 'move':
      return pointer({ move: { position } })
    case 'scroll':
      return pointer({ scroll: { position, deltaX: action.dx, deltaY: action.dy, unit: 'SCROLL_UNIT_LINE' } })
  }
}

function keyInput(name: string): KeyInput {
  const named = NAMED_KEYS.get(name.toLowerCase())
  if (named) return { named }
  if ([...name].length === 1) return { character: name }
  throw new SpaceError('invalid_action', `Unknown key ${name}.`)
}

function keyPress(keys: KeyInput[]): object {
  const key = keys.at(-1)
  if (!key) throw new SpaceError('invalid_action', 'Name at least one key.')
  if (keys.length === 1) return { press: { key } }
  const modifiers = keys.slice(0, -1).map(({ named = '' }) => named)
  return modifiers.every((code) => MODIFIERS.includes(code)) ? { press: { key, modifiers } } : { hotkey: { keys } }
}

function target(screenshotId: string | undefined): object {
  return screenshotId ? { space: 'COORDINATE_SPACE_SCREENSHOT', screenshotId } : { space: 'COORDINATE_SPACE_SCREEN' }
}
