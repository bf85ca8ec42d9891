import { api } from '@varlo/backend/api'
import type { Access } from '@varlo/protocol'
import { useNav } from '../../../lib/navigation/nav'
import type { Machine } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { osLabel } from '../../../lib/words/osLabel'
import { GoingRow } from '../pieces/GoingRow'
import { Setting } from '../pieces/Setting'
import { ShareRow, useShareLevel } from './ShareRow'

const POWER_WORDS = { running: undefined, stopped: 'Stopped', suspended: 'Suspended' }

export function MachineSpaces({ machine, mayChange }: { machine: Machine; mayChange: boolean }) {
  const { machineId } = machine
  const nav = useNav()
  const found = useZozuQuery(api.spaces.found, { machineId })
  const sharedSpaces = useZozuQuery(api.spaces.list, { machineId })
  const shareSpace = useAct(api.spaces.share, { success: 'Space shared' })
  const level = useShareLevel(machine)
  const tip = mayChange
    ? 'Share this Space with the room'
    : 'Only whoever this machine belongs to can share its Spaces.'

  async function share(spaceRef: string, access: Access) {
    const shared = await shareSpace({ machineId, spaceRef, access })
    if (shared) nav.openSpace(shared.spaceId)
  }

  return (
    <Setting label="Spaces" help={found?.length === 0 && 'No Cua Spaces found on this machine.'}>
      {found?.map(({ spaceRef, spaceId, name, os, state }) => {
        const facts = [osLabel(os) ?? 'Desktop', POWER_WORDS[state]]
        const shared = sharedSpaces?.find((space) => space.spaceId === spaceId)
        return shared ? (
          <GoingRow
            key={spaceRef}
            title={name}
            facts={[
              ...facts,
              shared.driver && `controlled by ${shared.driver.name}`,
              `shared by ${shared.sharedBy.name}`,
            ]}
            access={shared.access}
            loweredFrom={shared.loweredFrom}
            onOpen={() => nav.openSpace(shared.spaceId)}
          />
        ) : (
          <ShareRow
            key={spaceRef}
            title={name}
            machine={machine}
            level={level}
            tip={tip}
            isBarred={!mayChange}
            onShare={(access) => share(spaceRef, access)}
          >
            {[...facts, spaceRef].filter(Boolean).join(', ')}
          </ShareRow>
        )
      })}
    </Setting>
  )
}
