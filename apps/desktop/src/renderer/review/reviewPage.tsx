import '../styles/index.css'
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import './review.css'

export function parameter(name: string): string | undefined {
  return new URLSearchParams(location.search).get(name) ?? undefined
}

export async function doNothing(): Promise<void> {}

export function show(page: ReactNode): void {
  Object.assign(document.documentElement.dataset, {
    theme: parameter('theme') === 'light' ? 'light' : 'dark',
    density: 'compact',
  })
  const root = document.getElementById('root')
  if (root) createRoot(root).render(<div className="review">{page}</div>)
}
