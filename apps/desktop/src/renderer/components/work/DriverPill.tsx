import { Face, type Who } from '../Faces'
import { Icon } from '../Icon'
import { StateIcon } from '../StateIcon'
import './head.css'

const ENDED = {
  didnt_start: { tone: 'failed', label: "Didn't start" },
  failed: { tone: 'failed', label: 'Failed' },
  done: { tone: 'done', label: 'Done' },
  stopped: { tone: 'stopped', label: 'Stopped' },
  closed_in_zozu: { tone: 'stopped', label: 'Closed in Roda' },
  ended: { tone: 'stopped', label: 'Ended' },
} as const

export type Ending = keyof typeof ENDED

interface DriverPillProps {
  driver?: Who & { memberId: string }
  /** The viewer's member id. */
  me: string
  /** Shown in place of the driver: an ended screen never claims that someone still drives. */
  ended?: Ending
  label?: string
}

export function DriverPill({ driver, me, ended, label = 'In control' }: DriverPillProps) {
  if (ended) return <StateIcon className="driver-pill" state={ENDED[ended].tone} label={ENDED[ended].label} withLabel />
  const isMe = driver?.memberId === me
  return (
    <span className="driver-pill" role="status" aria-label={label} data-me={isMe || undefined}>
      <Icon name="wheel" size={16} />
      {driver && <Face who={driver} size={24} />}
      <span className="cut">{isMe ? "You're in control" : `${driver?.name ?? 'Nobody'} is in control`}</span>
    </span>
  )
}
