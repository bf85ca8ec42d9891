import { Collapsible } from '@base-ui/react/collapsible'
import type { ReactNode } from 'react'
import { Icon } from './Icon'
import { Row } from './Row'
import './Fold.css'

interface FoldProps {
  label: ReactNode
  className?: string
  children: ReactNode
}

/** Content behind a quiet row. It is drawn only while open, so its queries wait until then. */
export function Fold({ label, className, children }: FoldProps) {
  return (
    <Collapsible.Root className={className}>
      <Collapsible.Trigger render={<Row tone="quiet" lead={<Icon name="chevron" className="fold-mark" />} />}>
        {label}
      </Collapsible.Trigger>
      <Collapsible.Panel>{children}</Collapsible.Panel>
    </Collapsible.Root>
  )
}
