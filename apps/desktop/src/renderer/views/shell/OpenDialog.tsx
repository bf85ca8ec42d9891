import type { ReactNode } from 'react'
import { Dialog } from '../../components/Dialog'
import { ViewBoundary } from '../../components/ViewBoundary'
import { type ShellDialog, useShellDialogs } from '../../lib/navigation/shellDialogs'
import { DIALOGS } from '../screens'
import { Screen } from './Screen'

export function OpenDialog({ dialog }: { dialog: ShellDialog }) {
  const { setDialog } = useShellDialogs()
  // A dialog that has opened the next one, or that answers late, must not close what is open by then.
  const close = () => setDialog((open) => (open === dialog ? undefined : open))
  const frame = (failure: ReactNode) => (
    <Dialog title="Something went wrong" onClose={close}>
      {failure}
    </Dialog>
  )
  return (
    <ViewBoundary frame={frame}>
      <Screen table={DIALOGS} shown={dialog} onClose={close} />
    </ViewBoundary>
  )
}
