/*
 * Lets someone pick how open a shared browser is. For each level, obstacleTo gives either a reason
 * against it or undefined, and that one answer both disables the item and replaces its usual help
 * as the hint.
 */
import type { Access } from '@varlo/protocol'
import { PickOne, PickOneItem } from '../../components/PickOne'
import { ACCESS_ICON } from '../../components/work/accessSentences'
import { ACCESS_LEVELS, ACCESS_META, accessRank } from '../../lib/words/format'
import { ACCESS_HELP } from './browserWords'

interface AccessSegProps {
  value: Access
  /** The team's most open level. */
  limit: Access
  /**
   * Without it, the limit alone decides.
   */
  canChange?: (level: Access) => boolean
  onChange: (level: Access) => void
  disabled?: boolean
}

export function AccessSeg({ value, limit, canChange = () => true, onChange, disabled }: AccessSegProps) {
  // The limit is checked first, so a level that fails both tests shows the team's reason. With
  // limit "drive", a level ranked above it gets that text without canChange being asked.
  function obstacleTo(level: Access): string | undefined {
    if (accessRank(level) > accessRank(limit))
      return `This team allows shared browsers at most ${ACCESS_META[limit].label}.`
    return canChange(level) ? undefined : 'Only whoever started this browser can open it up. An admin can lower it.'
  }

  return (
    <PickOne aria-label="Teammates can" value={value} onPick={onChange} disabled={disabled}>
      {ACCESS_LEVELS.map((level) => {
        const obstacle = obstacleTo(level)
        return (
          <PickOneItem
            key={level}
            value={level}
            icon={ACCESS_ICON[level]}
            hint={obstacle ?? ACCESS_HELP[level]}
            disabled={Boolean(obstacle)}
          >
            {ACCESS_META[level].label}
          </PickOneItem>
        )
      })}
    </PickOne>
  )
}
