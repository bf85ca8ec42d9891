import type { ReactNode } from 'react'
import type { Naming } from './Field'
import type { IconName } from './Icon'

export interface Option<Value extends string = string> {
  value: Value
  label: ReactNode
  icon?: IconName
  disabled?: boolean
}

/** What every control takes that chooses one of several options. */
export interface OneOfProps<Value extends string, Item = Option<Value>> extends Naming {
  value: Value | undefined
  options: readonly Item[]
  onChange: (value: Value) => void
  disabled?: boolean
  className?: string
}
