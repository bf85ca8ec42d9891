import { memo, type ReactNode, useLayoutEffect, useRef } from 'react'
import { Icon } from '../../components/Icon'
import { Row } from '../../components/Row'

interface FoldRowProps {
  isUnfolded: boolean
  onClick: () => void
  children: ReactNode
}

/** Stands under a list's rows, and shows the others among them. */
export const FoldRow = memo(function FoldRow({ isUnfolded, onClick, children }: FoldRowProps) {
  const row = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => {
    // They push it down, maybe out of the sight of whoever has pressed it by key.
    if (isUnfolded && row.current?.matches(':focus-visible')) row.current.scrollIntoView({ block: 'nearest' })
  }, [isUnfolded])
  return (
    <Row
      ref={row}
      tone="quiet"
      lead={<Icon name={isUnfolded ? 'chevron' : 'chevron-down'} className="sidebar-fold-mark" />}
      aria-expanded={isUnfolded}
      onClick={onClick}
    >
      {children}
    </Row>
  )
})
