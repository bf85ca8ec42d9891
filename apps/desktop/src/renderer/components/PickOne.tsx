import { Toggle } from '@base-ui/react/toggle'
import { ToggleGroup } from '@base-ui/react/toggle-group'
import { createContext, type ReactNode, use } from 'react'
import { usePick } from '../lib/react/usePick'
import { type Naming, useFieldNaming } from './Field'
import { Icon, type IconName } from './Icon'
import { Tip } from './Tip'
import './Choice.css'
import './PickOne.css'

type Orientation = 'horizontal' | 'vertical'

interface PickOneProps<Value extends string> extends Naming {
  value: Value | undefined
  onPick: (value: Value) => void
  disabled?: boolean
  /** Horizontal is a track. Vertical is full rows with a tick, for options that need a sentence. */
  orientation?: Orientation
  children: ReactNode
}

interface PickOneItemProps {
  value: string
  icon?: IconName
  hint?: string
  /** The sentence under the label of a full row. */
  help?: ReactNode
  disabled?: boolean
  children: ReactNode
}

const OrientationContext = createContext<Orientation>('horizontal')

/** A choice that saves when it is made, so the arrow keys only move: a radio group would save each option they pass. */
export function PickOne<Value extends string>({
  value,
  onPick,
  disabled,
  orientation = 'horizontal',
  children,
  ...naming
}: PickOneProps<Value>) {
  const pick = usePick(value, (picked) => picked !== undefined && onPick(picked))
  return (
    <ToggleGroup<Value>
      {...useFieldNaming(naming)}
      className={orientation === 'vertical' ? 'levels' : 'choice'}
      value={value === undefined ? [] : [value]}
      onValueChange={([picked = value], details) => {
        details.cancel()
        pick(picked)
      }}
      disabled={disabled}
      orientation={orientation}
    >
      <OrientationContext value={orientation}>{children}</OrientationContext>
    </ToggleGroup>
  )
}

export function PickOneItem({ value, icon, hint, help, disabled, children }: PickOneItemProps) {
  const isRow = use(OrientationContext) === 'vertical'
  return (
    <Tip label={hint}>
      <Toggle className={isRow ? 'level' : 'segment'} value={value} disabled={disabled}>
        {icon && <Icon name={icon} size={isRow ? 16 : 14} />}
        {isRow ? (
          <>
            <span className="level-words">
              {children}
              {help && <span className="help">{help}</span>}
            </span>
            <Icon name="tick" size={16} />
          </>
        ) : (
          children
        )}
      </Toggle>
    </Tip>
  )
}
