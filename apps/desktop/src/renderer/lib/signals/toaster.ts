import { createContext, use } from 'react'

export interface ToastAction {
  label: string
  /** For news, in place of the check mark of something done. */
  icon?: 'wheel'
  onClick: () => void
  /** How long the toast stays. */
  ms: number
}

export interface Toaster {
  /** Gives the function that takes it away before its time. */
  show: (text: string, ok?: boolean, action?: ToastAction) => () => void
}

export const ToasterContext = createContext<Toaster>({ show: () => () => {} })

/** The toaster never changes, so it may stand in any list of dependencies. */
export function useToast(): Toaster {
  return use(ToasterContext)
}
