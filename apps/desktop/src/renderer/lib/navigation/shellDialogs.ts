import type { Id } from '@varlo/backend/dataModel'
import { createContext, type Dispatch, type MouseEvent, type SetStateAction, use, useRef } from 'react'

/** What the sidebar opens. Those with an `anchor` are popovers at the button that opened them. */
export type ShellDialog =
  | { name: 'newDirectMessage'; anchor: HTMLElement }
  | { name: 'newChannel'; anchor: HTMLElement }
  | { name: 'pairStart'; anchor: HTMLElement }
  | { name: 'pickTask'; anchor: HTMLElement; agentId: Id<'agents'> }
  | { name: 'giveTask'; taskId: Id<'tasks'>; projectId?: Id<'projects'>; agentId?: Id<'agents'>; toAgent?: boolean }
  | { name: 'newTask' }
  | { name: 'newProject' }

export interface ShellDialogs {
  /** At most one is open. */
  dialog: ShellDialog | undefined
  setDialog: Dispatch<SetStateAction<ShellDialog | undefined>>
}

export const ShellDialogsContext = createContext<ShellDialogs>({ dialog: undefined, setDialog: () => {} })

export function useShellDialogs(): ShellDialogs {
  return use(ShellDialogsContext)
}

/** The properties of a button that opens a popover at itself, and closes it again. */
export function usePopoverButton(popoverAt: (anchor: HTMLElement) => ShellDialog) {
  const { dialog, setDialog } = useShellDialogs()
  const button = useRef<HTMLButtonElement>(null)
  const isOpen = dialog !== undefined && 'anchor' in dialog && dialog.anchor === button.current
  // A press on the button is also a press outside the popover, which has closed by the time of the click.
  const wasOpenAtPress = useRef(false)
  const closes = useRef(false)
  return {
    ref: button,
    'aria-expanded': isOpen,
    onPointerDownCapture() {
      wasOpenAtPress.current = isOpen
    },
    onClick({ detail: pressCount, currentTarget }: MouseEvent<HTMLElement>) {
      // The second half of a double-click does what the first did.
      if (pressCount < 2) closes.current = pressCount === 1 ? wasOpenAtPress.current : isOpen
      setDialog(closes.current ? undefined : popoverAt(currentTarget))
    },
  }
}
