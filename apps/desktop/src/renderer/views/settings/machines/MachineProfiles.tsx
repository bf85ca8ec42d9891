import { api } from '@varlo/backend/api'
import { MemberFace } from '../../../components/Faces'
import { Picker } from '../../../components/Picker'
import { useAct, useZozuQuery } from '../../../lib/session'
import { timeLeft } from '../../../lib/words/format'
import { Setting } from '../pieces/Setting'
import type { MachineSectionProps } from './MachinePanel'
import { profileOptions } from './machineWords'

export function MachineProfiles({ machine, mayChange }: MachineSectionProps) {
  const { machineId, longestProfileMs } = machine
  const profiles = useZozuQuery(api.profiles.onMachine, { machineId }) ?? []
  const update = useAct(api.machines.updateSettings)
  return (
    <Setting label="Profiles: longest kept">
      <Picker
        aria-label="Longest a profile may be kept"
        className="machines-kept"
        value={String(longestProfileMs)}
        options={profileOptions(machine)}
        disabled={!mayChange}
        onChange={(ms) => Number(ms) !== longestProfileMs && update({ machineId, longestProfileMs: Number(ms) })}
      />
      {profiles.length > 0 && <p className="help">Profiles kept here</p>}
      {profiles.map(({ profileId, name, person, expiresAt }) => (
        <p key={profileId} className="machines-person">
          <MemberFace member={{ ...person, kind: 'person' }} size={18} />
          <span className="cut">{`${person.name}: ${name}`}</span>
          <span className="small hush">{timeLeft(expiresAt)}</span>
        </p>
      ))}
    </Setting>
  )
}
