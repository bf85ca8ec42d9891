import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import type { ReactNode } from 'react'
import { classes } from './classes'
import { useFieldNaming } from './Field'
import { Icon } from './Icon'
import type { OneOfProps, Option } from './option'
import './OptionList.css'

export interface ListOption<Value extends string = string> extends Option<Value> {
  help?: ReactNode
  /** Stands at the row's right end. */
  note?: ReactNode
}

interface OptionListProps<Value extends string> extends OneOfProps<Value, ListOption<Value>> {
  /** A last row that is no option, such as a `Fold`. */
  footer?: ReactNode
}

/** Radio buttons as a boxed list, for options that need a second line. */
export function OptionList<Value extends string>({
  value,
  options,
  onChange,
  disabled,
  footer,
  className,
  ...naming
}: OptionListProps<Value>) {
  return (
    <div className={classes('options', className)}>
      <RadioGroup<Value | null>
        {...useFieldNaming(naming)}
        value={value ?? null}
        onValueChange={(next) => next !== null && onChange(next)}
        disabled={disabled}
      >
        {options.map((option) => (
          <Radio.Root key={option.value} className="option" value={option.value} disabled={option.disabled}>
            <i className="radio" />
            <span className="option-name">
              {option.icon && <Icon name={option.icon} className="hush" />}
              {option.label}
            </span>
            <span className="small hush">{option.note}</span>
            {option.help && <span className="help">{option.help}</span>}
          </Radio.Root>
        ))}
      </RadioGroup>
      {footer && <div className="options-footer">{footer}</div>}
    </div>
  )
}
