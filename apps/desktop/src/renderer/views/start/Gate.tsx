import { type ReactNode, useEffect, useState } from 'react'
import { VellMascot } from '../../characters/VellMascot'
import { Button } from '../../components/Button'
import { Empty } from '../../components/Empty'
import './start.css'

/** Most starts take less. Drawing it, even unseen, would hold up what comes after. */
const SPLASH_AFTER_MS = 300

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
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), SPLASH_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])

  if (!isDue) return null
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
