import { api } from '@varlo/backend/api'
import { profileRefusal } from '@varlo/backend/lib/harnesses'
import { MODE_META, modeBlock, TERMINAL_DEFAULT_LABEL } from '@varlo/backend/lib/permissionModes'
import type { RuntimeMode } from '@varlo/protocol'
import type { Machine } from '../../../lib/room/records'
import { useZozuQuery } from '../../../lib/session'
import { ACCESS_LEVELS, ACCESS_META, accessRank, harnessLabel } from '../../../lib/words/format'
import { Choice } from '../../Choice'
import { Field } from '../../Field'
import { NONE, Picker } from '../../Picker'
import { ACCESS_ICON, accessLine } from '../accessSentences'
import { type Choices, modesFor } from './choices'

// The choices that the machine and the harness set limits to.

interface LimitedFieldProps {
  choices: Choices
  machine: Machine | undefined
  onChange: (change: Partial<Choices>) => void
}

export function ProfileField({ choices: { harness, via, profileId }, machine, onChange }: LimitedFieldProps) {
  const profiles = useZozuQuery(api.profiles.mine, {}) ?? []
  const refusal = profileRefusal(harness)
  if (refusal || via === 'vud') {
    return (
      <Field label="Logins and settings">
        <p className="start-run-fact" title={via === 'vud' ? undefined : refusal}>
          {via === 'vud'
            ? "Vud tabs use the machine's own environment, so profiles don't apply."
            : `${harnessLabel(harness)} uses the machine's default setup.`}
        </p>
      </Field>
    )
  }
  const here = profiles.filter(
    (profile) => profile.status === 'ready' && profile.machine?.machineId === machine?.machineId,
  )
  const options = here.map((profile) => ({ value: profile.profileId, label: `My profile: ${profile.name}` }))
  return (
    <Field label="Logins and settings" help="To use your own logins, make a profile in Settings, Profiles.">
      <Picker
        value={profileId ?? NONE}
        options={[{ value: NONE, label: 'Machine default' }, ...options]}
        placeholder="This profile is gone"
        disabled={!machine}
        onChange={(picked) => onChange({ profileId: picked === NONE ? undefined : picked })}
      />
    </Field>
  )
}

export function AccessField({ choices: { access }, machine, onChange }: LimitedFieldProps) {
  const mostOpen = machine?.mostOpenAccess ?? 'open'
  const limit = `allows at most ${ACCESS_META[mostOpen].label}.`
  const options = ACCESS_LEVELS.map((level) => {
    const disabled = accessRank(level) > accessRank(mostOpen)
    const hint = disabled ? `This machine ${limit}` : undefined
    return { value: level, label: ACCESS_META[level].label, icon: ACCESS_ICON[level], disabled, hint }
  })
  const line = accessLine(access, 'terminal', { me: true })
  return (
    <Field label="Teammates can" help={mostOpen === 'open' ? line : `${line} ${machine?.name} ${limit}`}>
      <Choice value={access} options={options} onChange={(level) => onChange({ access: level })} />
    </Field>
  )
}

export function ModeField({ choices: { harness, via, mode }, machine, onChange }: LimitedFieldProps) {
  const modes = modesFor({ harness, via })
  const isOwnSetup = (one: RuntimeMode) => one === 'approval-required' && via === 'terminal'
  if (modes.length === 0) return null
  const label = harnessLabel(harness)
  const blockOf = (one: RuntimeMode) => modeBlock(one, { cap: machine?.mostPermissiveMode, machineName: machine?.name })
  const options = modes.map((one) => ({
    value: one,
    label: isOwnSetup(one) ? TERMINAL_DEFAULT_LABEL : MODE_META[one].label,
    icon: MODE_META[one].icon,
    disabled: Boolean(blockOf(one)),
  }))
  const line = isOwnSetup(mode) ? `Uses ${label}'s default settings on this machine.` : MODE_META[mode].line
  const later = via === 'thread' && "Whoever is in control can change it from the thread's header."
  return (
    <Field
      label={`What ${label} may do`}
      help={[line, modes.map(blockOf).find(Boolean), later].filter(Boolean).join(' ')}
    >
      <Picker value={mode} options={options} onChange={(picked) => onChange({ mode: picked })} />
    </Field>
  )
}
