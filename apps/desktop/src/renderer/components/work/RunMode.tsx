import { MODE_META, modeBlock } from '@varlo/backend/lib/permissionModes'
import { RUNTIME_MODES, type RuntimeMode } from '@varlo/protocol/scales'
import { useToday } from '../../lib/react/useToday'
import { formatTime } from '../../lib/words/format'
import { Chip } from '../Chip'
import { Field } from '../Field'
import { PickOne, PickOneItem } from '../PickOne'
import { StateIcon } from '../StateIcon'

interface ModeOptionsProps {
  label: string
  value: RuntimeMode | undefined
  onPick: (mode: RuntimeMode) => void
  modes?: readonly RuntimeMode[]
  cap?: RuntimeMode
  /** The modes that the harness supports. */
  offered?: readonly RuntimeMode[]
  machineName?: string
  disabled?: boolean
  /** For a viewer who may see the choice but not change it. */
  locked?: boolean
  /** Each mode's sentence becomes its hint. */
  compact?: boolean
}

/** What an agent may do without asking. A mode that is ruled out stays in the list, off, with the reason. */
export function ModeOptions({ modes = RUNTIME_MODES, cap, offered, machineName, compact, ...own }: ModeOptionsProps) {
  return (
    <Field label={own.label}>
      <PickOne orientation="vertical" value={own.value} onPick={own.onPick} disabled={own.disabled || own.locked}>
        {modes.map((mode) => {
          const { icon, label, line } = MODE_META[mode]
          const block = modeBlock(mode, { cap, modes: offered, machineName })
          const words = compact ? { hint: block ?? line } : { hint: block, help: block ?? line }
          return (
            <PickOneItem key={mode} value={mode} icon={icon} disabled={Boolean(block)} {...words}>
              {label}
            </PickOneItem>
          )
        })}
      </PickOne>
    </Field>
  )
}

interface ModeChipProps {
  mode: RuntimeMode
  setBy?: { name: string }
  setAt?: number
  loweredFrom?: RuntimeMode
  pending?: RuntimeMode
  overCap?: boolean
}

/** Names the mode in effect, never one that is only asked for: it must not show less than the agent may do. */
export function ModeChip(props: ModeChipProps) {
  useToday()
  const { mode, loweredFrom, pending, overCap } = props
  const { icon, label, line } = MODE_META[mode]
  const change = pending && pending !== mode && `Changing to ${MODE_META[pending].label} once T3 Code confirms it.`
  const name = [`Agent: ${label}`, overCap && 'stopped: above machine limit', change && 'changing mode']
  return (
    <Chip
      role="status"
      icon={overCap ? 'alert' : change ? undefined : icon}
      amber={Boolean(loweredFrom || overCap)}
      title={[line, modeOrigin(props), change].filter(Boolean).join(' ')}
      aria-label={name.filter(Boolean).join(', ')}
      aria-busy={Boolean(change) || undefined}
    >
      {change && !overCap && <StateIcon state="working" size={12} />}
      {label}
    </Chip>
  )
}

function modeOrigin({ setBy, setAt, loweredFrom, overCap }: ModeChipProps): string | undefined {
  const at = setAt === undefined ? '' : ` at ${formatTime(setAt)}`
  if (overCap) return "Above the machine's limit: T3 Code didn't take a lower mode, so the room stopped this thread."
  if (loweredFrom) return `Lowered from ${MODE_META[loweredFrom].label} by the machine's limit${at}.`
  if (setBy) return `Set by ${setBy.name}${at}.`
  return at ? `Changed in T3 Code${at}.` : undefined
}
