import type { Terminal } from '@xterm/xterm'
import { copyText } from '../../../lib/app/clipboard'

const COPY_CODE = 52
const AFTER_USE_MS = 2000

interface CopyRules {
  /** Whether what is parsed now may copy, as far as that doesn't depend on the person's last act. */
  mayCopy: () => boolean
  onFailed: (error: unknown) => void
}

/**
 * What the driver selects in a program that takes the mouse, such as tmux or Claude Code, is copied by the program. Any
 * output can ask for that, so it only counts just after a key or a click on this screen.
 */
export function takeCopies(emulator: Terminal, { mayCopy, onFailed }: CopyRules, signal: AbortSignal): void {
  let usedAt = Number.NEGATIVE_INFINITY
  const noteUse = () => {
    usedAt = performance.now()
  }
  // A selection may end beside the screen.
  const notePress = () => {
    noteUse()
    document.addEventListener('pointerup', noteUse, { once: true, signal })
  }
  emulator.element?.addEventListener('keydown', noteUse, { capture: true, signal })
  emulator.element?.addEventListener('pointerdown', notePress, { capture: true, signal })
  emulator.parser.registerOscHandler(COPY_CODE, (request) => {
    const isInUse = document.hasFocus() && document.activeElement === emulator.textarea
    const text = copiedText(request)
    if (text && isInUse && performance.now() - usedAt < AFTER_USE_MS && mayCopy()) copyText(text).catch(onFailed)
    return true
  })
}

/** Nothing for a question, or what else isn't base64: an error here would stop the screen for good. */
function copiedText(request: string): string | undefined {
  const [, encoded = ''] = request.split(';')
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(encoded), (byte) => byte.charCodeAt(0)))
  } catch {
    return undefined
  }
}

/** Where the program takes the mouse, the emulator selects only while a key is held: a watcher has no other use for it. */
export function selectWithoutKey(emulator: Terminal, isWatching: () => boolean, signal: AbortSignal): void {
  const forcingKey = navigator.platform.startsWith('Mac') ? 'altKey' : 'shiftKey'
  const onPress = (press: MouseEvent) => {
    const isTaken = emulator.modes.mouseTrackingMode !== 'none'
    if (isTaken && isWatching()) Object.defineProperty(press, forcingKey, { value: true })
  }
  emulator.element?.addEventListener('mousedown', onPress, { capture: true, signal })
}
