import { type ShownRun, STATE_META, type TaskState } from '../lib/states'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import './StateIcon.css'

interface StateIconProps {
  state: TaskState
  size?: number
  /** Writes the label beside the icon. Without this only assistive technology gets it. */
  withLabel?: boolean
  label?: string
  /** Keeps a working icon from turning, such as in a heading. */
  still?: boolean
  /** Drawn instead of the state's own icon. */
  glyph?: IconName
  className?: string
}

export function StateIcon({
  state,
  size,
  withLabel,
  label = STATE_META[state].label,
  still,
  glyph,
  className,
}: StateIconProps) {
  return (
    <span className={classes('state', className)} data-state={state} title={label}>
      <Mark state={state} glyph={glyph} size={size} still={still} />
      <span className={withLabel ? undefined : 'unseen'}>{label}</span>
    </span>
  )
}

/** A run's icon, word and time, as `showRun` gives them. */
export function StateChip({ shown, className }: { shown: ShownRun; className?: string }) {
  return (
    <span className={classes('state', className)} data-state={shown.icon} title={shown.detail}>
      <Mark state={shown.icon} glyph={shown.glyph} />
      <span>{shown.label}</span>{' '}
      {shown.time && <span className={shown.ticking ? 'digits' : undefined}>{shown.time}</span>}
    </span>
  )
}

function Mark({ state, glyph, size, still }: Pick<StateIconProps, 'state' | 'glyph' | 'size' | 'still'>) {
  const name = glyph ?? STATE_META[state].icon
  return <Icon name={name} size={size} data-turning={(name === 'working' && !still) || undefined} />
}
