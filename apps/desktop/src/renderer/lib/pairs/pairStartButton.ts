import { usePopoverButton } from '../navigation/shellDialogs'

/** The properties of a button that opens the popover which starts or joins a Pair. */
export function usePairStartButton() {
  return { ...usePopoverButton((anchor) => ({ name: 'pairStart', anchor })), 'aria-haspopup': 'dialog' as const }
}
