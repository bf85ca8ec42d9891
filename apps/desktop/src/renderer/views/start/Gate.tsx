import type { ReactNode } from 'react'
import { VellMascot } from '../../characters/VellMascot'
import { Button } from '../../components/Button'
import { Empty } from '../../components/Empty'
import './start.css'

/** A screen before the shell: one card in the middle of the window. */
export function Gate({ children }: { children: ReactNode }) {
  return (
    <main className="gate">
      <div className="gate-drag-strip" />
      <div className="gate-card">{children}</div>
    </main>
  )
}

export function Splash({ text }: { text: string }) {
  return (
    <Gate>
      <p className="splash" role="status">
        <VellMascot size={40} state="working" />
        {text}
      </p>
    </Gate>
  )
}

/** Says why the window can't go on. */
export function Stopped({ onRetry, children }: { onRetry?: () => unknown; children: ReactNode }) {
  return (
    <Gate>
      <div role="alert">
        <Empty action={onRetry && <Button onClick={onRetry}>Try again</Button>}>{children}</Empty>
      </div>
    </Gate>
  )
}
