import type { Id } from '@varlo/backend/dataModel'
import { useConvex } from 'convex/react'
import { useEffect, useMemo, useState } from 'react'
import { Icon } from '../../components/Icon'
import { useCovered } from '../../lib/navigation/nav'
import { errorMessage, useSession, useToast } from '../../lib/session'
import { screenFontReady } from './screen/emulator'
import { linkToTerminal } from './screen/terminalLink'
import { TerminalScreen } from './screen/terminalScreen'
import { keyboardText } from './terminalWords'

interface XtermPaneProps {
  terminalId: Id<'terminals'>
  keyboardOn: boolean
  responderScreenId?: string
  driverName?: string
  live: boolean
  offline: boolean
}

export function XtermPane({ terminalId, responderScreenId, ...keyboard }: XtermPaneProps) {
  const { keyboardOn } = keyboard
  const [box, setBox] = useState<HTMLElement | null>(null)
  const screen = useScreen(box, terminalId)
  useEffect(() => screen?.setResponder(responderScreenId), [screen, responderScreenId])
  useEffect(() => screen?.setKeyboard(keyboardOn), [screen, keyboardOn])
  useFocusWithKeyboard(screen, keyboardOn)

  return (
    <div className="terminal-screen" data-keyboard={keyboardOn ? 'on' : 'off'}>
      <div className="terminal-box" ref={setBox} />
      <p className="terminal-keyboard" role="status">
        <Icon name={keyboardOn ? 'wheel' : 'eye'} size={14} />
        {keyboardText(keyboard)}
      </p>
    </div>
  )
}

function useScreen(box: HTMLElement | null, terminalId: Id<'terminals'>): TerminalScreen | undefined {
  const client = useConvex()
  const { teamId } = useSession()
  const { show } = useToast()
  const [screen, setScreen] = useState<TerminalScreen>()
  const [failure, setFailure] = useState<{ error: unknown }>()

  useEffect(() => {
    if (!box) return
    let isClosed = false
    let opened: TerminalScreen | undefined
    const fail = (error: unknown) => setFailure({ error })
    const open = () => {
      if (isClosed) return
      const link = linkToTerminal(client, { teamId, terminalId }, fail)
      opened = new TerminalScreen(box, link, (error) => show(errorMessage(error)))
      setScreen(opened)
    }
    screenFontReady().then(open).catch(fail)
    return () => {
      isClosed = true
      opened?.close()
    }
  }, [box, client, teamId, terminalId, show])

  if (failure) throw failure.error
  return screen
}

/** Whoever gets the keyboard can type at once, unless they are busy with something else. */
function useFocusWithKeyboard(screen: TerminalScreen | undefined, keyboardOn: boolean): void {
  const isCovered = useCovered()
  // Asked while drawing: the box for suggestions is gone afterwards, and the rest of its line would reach the program.
  const takesFocus = useMemo(() => keyboardOn && !document.activeElement?.matches('.control-side input'), [keyboardOn])
  useEffect(() => {
    const isElsewhere = isCovered || document.activeElement?.closest('[role="dialog"], [role="menu"]')
    if (takesFocus && !isElsewhere) screen?.focus()
  }, [screen, takesFocus, isCovered])
}
