import { Collapsible } from '@base-ui/react/collapsible'
import type { ReactNode } from 'react'
import { Icon } from './Icon'
import { Row } from './Row'
import './Fold.css'

interface FoldProps {
  label: ReactNode
  /** Without it the fold remembers by itself, and starts shut. */
  open?: boolean
  onOpenChange?: (open: boolean) => void
  className?: string
  children: ReactNode
}

/** Content behind a quiet row. It is drawn only while open, so its queries wait until then. */
export function Fold({ label, open, onOpenChange, className, children }: FoldProps) {
  return (
    <Collapsible.Root className={className} open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      <Collapsible.Trigger render={<Row tone="quiet" lead={<Icon name="chevron" className="fold-mark" />} />}>
        {label}
      </Collapsible.Trigger>
      <Collapsible.Panel>{children}</Collapsible.Panel>
    </Collapsible.Root>
  )
}
