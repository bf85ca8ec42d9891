import type { Access } from '@varlo/protocol'
import { type ReactNode, useState } from 'react'
import { Button } from '../../../components/Button'
import { Picker } from '../../../components/Picker'
import { Tip } from '../../../components/Tip'
import { ACCESS_ICON } from '../../../components/work/accessSentences'
import type { Machine } from '../../../lib/room/records'
import { ACCESS_LEVELS, ACCESS_META, accessRank } from '../../../lib/words/format'
import './machines.css'

/** One level for all rows of a section. One that the machine no longer allows gives way to the most careful. */
export function useShareLevel({ mostOpenAccess }: Machine) {
  const [chosen, choose] = useState<Access>('watch')
  const allowed = ACCESS_LEVELS.filter((level) => accessRank(level) <= accessRank(mostOpenAccess))
  return { allowed, choose, access: allowed.includes(chosen) ? chosen : 'watch' }
}

interface ShareRowProps {
  title: string
  machine: Machine
  level: ReturnType<typeof useShareLevel>
  tip: string
  isBarred?: boolean
  onShare: (access: Access) => Promise<unknown>
  /** The second line. */
  children: ReactNode
}

/** Something that runs on a machine and could be shared. */
export function ShareRow({ title, machine, level, tip, isBarred, onShare, children }: ShareRowProps) {
  const isOff = machine.sharingStopped || isBarred
  const options = level.allowed.map((value) => ({ value, label: ACCESS_META[value].label, icon: ACCESS_ICON[value] }))
  return (
    <div className="share-row">
      <span className="grow">
        <span className="cut">{title}</span>
        <span className="help cut">{children}</span>
      </span>
      <Picker
        aria-label={`Access for ${title}`}
        value={level.access}
        options={options}
        disabled={isOff}
        onChange={level.choose}
      />
      <Tip label={machine.sharingStopped ? 'Sharing is stopped on this machine.' : tip}>
        <Button aria-disabled={isOff || undefined} onClick={() => isOff || onShare(level.access)}>
          Share
        </Button>
      </Tip>
    </div>
  )
}
