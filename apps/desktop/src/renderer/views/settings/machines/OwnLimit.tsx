import { useOnlyBridge, useOwnBridge } from '../../../lib/app/ownBridge'
import { usePairSource } from '../../../lib/app/pairing'
import type { Machine } from '../../../lib/room/records'
import { ACCESS_LEVELS, ACCESS_META, accessRank } from '../../../lib/words/format'
import { Command } from '../pieces/Command'

/** The room can't raise a computer's own limit, so this says what does. */
export function OwnLimit({ machine: { machineId, limits } }: { machine: Machine }) {
  const { current } = usePairSource()
  const ownCommand = useOwnBridge()
  const onlyBridge = useOnlyBridge()
  const next = limits && ACCESS_LEVELS[accessRank(limits.mostOpenAccess) + 1]
  if (!next) return null
  const isThisComputer = Boolean(onlyBridge) || (current?.status === 'paired' && current.machineId === machineId)
  const program = (isThisComputer && ownCommand) || 'varlo-bridge'
  return (
    <>
      <p className="help">
        The machine itself allows at most {ACCESS_META[limits.mostOpenAccess].label}. To choose{' '}
        {ACCESS_META[next].label} here, first run this in a terminal on{' '}
        {isThisComputer ? 'this computer' : 'that machine'}:
      </p>
      <Command label="Command that raises its limit" text={`${program} limits --most-open-access ${next}`} />
    </>
  )
}
