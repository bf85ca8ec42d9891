import { Button } from './Button'
import { Dialog, type DialogProps } from './Dialog'

interface ConfirmDialogProps extends Pick<DialogProps, 'title' | 'onClose' | 'returnFocus' | 'children'> {
  confirmLabel: string
  cancelLabel?: string
  pendingText?: string
  /** For what can't be undone: the button is red, and the focus starts on the way out. */
  danger?: boolean
  /** The button is pending while a promise that this returns is under way. The caller closes the dialog. */
  onConfirm: () => unknown
}

export function ConfirmDialog({
  confirmLabel,
  cancelLabel = 'Cancel',
  pendingText,
  danger,
  onConfirm,
  children,
  ...dialog
}: ConfirmDialogProps) {
  const footer = (
    <>
      <Button variant="quiet" onClick={() => dialog.onClose()} data-dialog-initial-focus={danger || undefined}>
        {cancelLabel}
      </Button>
      <Button variant={danger ? 'destroy' : 'primary'} onClick={() => onConfirm()} pendingText={pendingText}>
        {confirmLabel}
      </Button>
    </>
  )
  return (
    <Dialog {...dialog} role="alertdialog" footer={footer}>
      <div className="soft">{children}</div>
    </Dialog>
  )
}
