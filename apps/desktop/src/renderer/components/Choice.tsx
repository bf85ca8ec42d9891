import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import { classes } from './classes'
import { useFieldNaming } from './Field'
import { Icon } from './Icon'
import type { OneOfProps, Option } from './option'
import { Tip } from './Tip'
import './Choice.css'

interface ChoiceProps<Value extends string> extends OneOfProps<Value, Option<Value> & { hint?: string }> {
  /** The dialog around it starts on the chosen option. */
  initialFocus?: boolean
}

/** Up to seven short options in a track. The arrow keys choose; where choosing saves, use `PickOne`. */
export function Choice<Value extends string>({
  value,
  options,
  onChange,
  disabled,
  className,
  initialFocus,
  ...naming
}: ChoiceProps<Value>) {
  return (
    <RadioGroup<Value | null>
      {...useFieldNaming(naming)}
      className={classes('choice', className)}
      value={value ?? null}
      onValueChange={(next) => next !== null && onChange(next)}
      disabled={disabled}
    >
      {options.map((option) => (
        <Tip key={option.value} label={option.hint}>
          <Radio.Root
            className="segment"
            value={option.value}
            disabled={option.disabled}
            data-dialog-initial-focus={(initialFocus && option.value === value) || undefined}
          >
            {option.icon && <Icon name={option.icon} />}
            {option.label}
          </Radio.Root>
        </Tip>
      ))}
    </RadioGroup>
  )
}
