import type { ReactNode } from 'react'
import './Key.css'

export function Key({ children }: { children: ReactNode }) {
  return <kbd className="key">{children}</kbd>
}
