import type { Access } from '@varlo/protocol'
import { useId } from 'react'
import { ACCESS_LEVELS, ACCESS_META, accessRank } from '../../lib/words/format'
import { Chip } from '../Chip'
import { Icon } from '../Icon'
import { PickOne, PickOneItem } from '../PickOne'
import { ACCESS_ICON, accessLine, accessSentence, type DriverSeen, type Surface } from './accessSentences'
import './head.css'

interface AccessControlProps {
  access: Access
  loweredFrom?: Access
  /** The machine's own limit. */
  mostOpen?: Access
  machineName?: string
  /** Whoever started the screen picks any level up to the machine's limit. */
  canOpenUp: boolean
  /** Whoever the machine belongs to can only go down. */
  canLower: boolean
  live: boolean
  onSet: (access: Access) => void
  /** Such as "whoever started this terminal". */
  starterLabel: string
  surface: Surface
  driver: DriverSeen
  /** Leaves out the line beneath. */
  oneRow?: boolean
}

/** Always labelled "Teammates can", so that it never reads as the viewer's own mode. */
export function AccessControl(props: AccessControlProps) {
  const { access, loweredFrom, mostOpen, machineName = 'This machine', canOpenUp, canLower, oneRow } = props
  if (!props.live) return null
  const limit = mostOpen && `${machineName} allows up to ${ACCESS_META[mostOpen].label}.`
  const line = accessLine(access, props.surface, props.driver)
  return (
    <div className="access-control">
      {canOpenUp || canLower ? (
        <LevelChoice {...props} />
      ) : (
        <span className="access-level" title={oneRow ? line : undefined}>
          Teammates can <Icon name={ACCESS_ICON[access]} /> <b>{ACCESS_META[access].label}</b>
        </span>
      )}
      {loweredFrom && (
        <Chip amber>
          {ACCESS_META[access].label}, was {ACCESS_META[loweredFrom].label}
        </Chip>
      )}
      {canOpenUp && mostOpen && mostOpen !== 'open' && (
        <span className="help access-limit" title={oneRow ? limit : undefined}>
          {limit}
        </span>
      )}
      {!oneRow && <p className="help">{line}</p>}
    </div>
  )
}

function LevelChoice(props: AccessControlProps) {
  const labelId = useId()
  return (
    <>
      <span id={labelId}>Teammates can</span>
      <PickOne aria-labelledby={labelId} value={props.access} onPick={props.onSet}>
        {ACCESS_LEVELS.map((level) => {
          const block = levelBlock(level, props)
          const hint = block ?? accessSentence(level, props.surface, props.driver)
          return (
            <PickOneItem key={level} value={level} icon={ACCESS_ICON[level]} hint={hint} disabled={Boolean(block)}>
              {ACCESS_META[level].label}
            </PickOneItem>
          )
        })}
      </PickOne>
    </>
  )
}

function levelBlock(level: Access, props: AccessControlProps): string | undefined {
  const { access, mostOpen, machineName = 'This machine', canOpenUp, starterLabel } = props
  if (mostOpen && accessRank(level) > accessRank(mostOpen)) {
    return `${machineName} allows at most ${ACCESS_META[mostOpen].label}.`
  }
  if (canOpenUp || accessRank(level) <= accessRank(access)) return undefined
  return `Only ${starterLabel} can open it up. Whoever the machine belongs to can lower it.`
}
