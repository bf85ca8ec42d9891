import type { ReactNode } from 'react'

export function Piece({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="samples-piece">
      <h2>{title}</h2>
      {children}
    </div>
  )
}

export function LineUp({ children }: { children: ReactNode }) {
  return <div className="samples-line">{children}</div>
}
