/*
 * Draws one line for each delivery, with an icon for its status and words from `deliveryLine`.
 * Lines that need someone to act stand out in amber.
 */
import { deliveryLine } from '../../lib/chat'
import type { Delivery } from '../../lib/room/records'
import { Icon } from '../Icon'
import './MessageLine.css'

/**
 * Each status needs an entry here, as the icon's name is looked up without a fallback.
 */
const ICONS = { sending: 'clock', sent: 'check', failed: 'alert', waiting: 'clock', seen: 'eye' } as const

/** Where a message stands with each outside agent that it was sent to. */
export function Deliveries({ deliveries }: { deliveries: readonly Delivery[] }) {
  return deliveries.map((delivery) => {
    const { text, needsSomeone } = deliveryLine(delivery)
    return (
      <p
        key={`${delivery.to.memberId}:${delivery.via}`}
        className={needsSomeone ? 'message-line' : 'message-line hush'}
        data-amber={needsSomeone || undefined}
      >
        <Icon name={ICONS[delivery.status]} />
        {text}
      </p>
    )
  })
}
