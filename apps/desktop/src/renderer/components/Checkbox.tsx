import { Checkbox as Base } from '@base-ui/react/checkbox'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { classes } from './classes'
import { Icon } from './Icon'
import './Checkbox.css'

interface CheckboxProps extends Pick<ComponentProps<'label'>, 'onFocus'> {
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  help?: ReactNode
  className?: string
  children: ReactNode
}

export function Checkbox({ checked, onChange, disabled, help, className, children, ...label }: CheckboxProps) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox puts its input in here
    <label {...label} className={classes('checkbox', className)}>
      <Base.Root
        className="box"
        checked={checked}
        onCheckedChange={(next) => onChange(next)}
        disabled={disabled}
        aria-labelledby={`${id}-label`}
        aria-describedby={help ? `${id}-help` : undefined}
      >
        <Base.Indicator>
          <Icon name="tick" size={12} strokeWidth={2} />
        </Base.Indicator>
      </Base.Root>
      <span id={`${id}-label`}>{children}</span>
      {help && (
        <span className="help" id={`${id}-help`}>
          {help}
        </span>
      )}
    </label>
  )
}
