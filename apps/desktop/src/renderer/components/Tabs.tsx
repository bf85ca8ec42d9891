/*
 * Draws a row of tabs from a list of options and hands each newly chosen value to the caller,
 * which holds the choice.
 */
import { Tabs as Base } from '@base-ui/react/tabs'
import { classes } from './classes'
import { Icon } from './Icon'
import type { OneOfProps } from './option'
import './Tabs.css'

/** Only the tabs: the view draws the chosen one's content wherever it belongs. */
export function Tabs<Value extends string>({
  value,
  options,
  onChange,
  disabled,
  className,
  ...naming
}: OneOfProps<Value>) {
  // `value ?? null` keeps the root controlled while nothing is chosen. With `activateOnFocus` the
  // arrow keys choose a tab as they reach it.
  return (
    <Base.Root value={value ?? null} onValueChange={(next) => onChange(next)} className={classes('tabs', className)}>
      <Base.List {...naming} activateOnFocus>
        {options.map((option) => (
          <Base.Tab key={option.value} className="tab" value={option.value} disabled={disabled || option.disabled}>
            {option.icon && <Icon name={option.icon} />}
            {option.label}
          </Base.Tab>
        ))}
      </Base.List>
    </Base.Root>
  )
}
