/*
 * Gives the app one way to show short messages and draws them in a stack. A call to `show` adds
 * the text to a toast manager, which passes it to the stack through the kit's provider. Each toast
 * then closes itself by its own timer, so the provider's timeout is off.
 */
import { Toast } from '@base-ui/react/toast'
import { type ReactNode, useEffect, useState } from 'react'
import { type ToastAction, type Toaster, ToasterContext } from '../lib/signals/toaster'
import { Button } from './Button'
import { Icon } from './Icon'
import './Toasts.css'

const SUCCESS_MS = 3500
const FAILURE_MS = 7000

interface ToastData {
  ok: boolean
  action?: ToastAction
}

export function ToastProvider({ children }: { children: ReactNode }) {
  // Manager and toaster are made once and kept in state, so a redraw neither loses the open toasts
  // nor gives the context a new value.
  const [manager] = useState(() => Toast.createToastManager<ToastData>())
  const [toaster] = useState<Toaster>(() => ({
    // `ok` is false unless given, so a bare `show(text)` counts as a failure. The returned
    // function closes that toast early.
    show: (text, ok = false, action) => {
      const id = manager.add({ description: text, data: { ok, action } })
      return () => manager.close(id)
    },
  }))
  // The toasts come first: their effects must be listening before a child's effect shows one.
  return (
    <ToasterContext value={toaster}>
      <Toast.Provider toastManager={manager} timeout={0} limit={Number.POSITIVE_INFINITY}>
        <ToastStack />
      </Toast.Provider>
      {children}
    </ToasterContext>
  )
}

function ToastStack() {
  const { toasts } = Toast.useToastManager<ToastData>()
  return (
    <Toast.Portal>
      <Toast.Viewport className="toasts">
        {toasts.map((toast) => (
          <ShownToast key={toast.id} toast={toast} />
        ))}
      </Toast.Viewport>
    </Toast.Portal>
  )
}

function ShownToast({ toast }: { toast: Toast.Root.ToastObject<ToastData> }) {
  const { close } = Toast.useToastManager()
  const { ok, action } = toast.data ?? { ok: false }
  // An action's own `ms` wins, even over a failure's 7 seconds.
  const shownMs = action?.ms ?? (ok ? SUCCESS_MS : FAILURE_MS)

  // The kit's own timer pauses under the pointer, which would leave "Undo" showing when it is too late.
  useEffect(() => {
    const timer = setTimeout(() => close(toast.id), shownMs)
    return () => clearTimeout(timer)
  }, [close, toast.id, shownMs])

  function act() {
    // Closing comes first, so the toast goes whatever the action does.
    close(toast.id)
    action?.onClick()
  }

  return (
    <Toast.Root
      toast={toast}
      className="toast"
      role={ok ? 'status' : 'alert'}
      // biome-ignore lint/a11y/useValidAriaValues: takes away the kit's own, which suits only a dialog
      aria-modal={undefined}
      swipeDirection={[]}
    >
      {action?.icon ? (
        <Icon name={action.icon} size={16} />
      ) : (
        <Icon name={ok ? 'check' : 'x'} size={16} className={ok ? 'ok' : 'bad'} />
      )}
      <Toast.Description className="toast-text" />
      {action && (
        <Button variant="quiet" small onClick={act}>
          {action.label}
        </Button>
      )}
    </Toast.Root>
  )
}
