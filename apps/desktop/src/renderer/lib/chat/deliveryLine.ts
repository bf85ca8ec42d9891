import { NOT_CONNECTED } from '@varlo/backend/lib/deliveries'
import type { Delivery } from '../room/records'

type Told = Pick<Delivery, 'status' | 'reason'> & { to: { name: string } }

/** Where a send to an outside agent stands. */
export function deliveryLine({ to: { name }, status, reason }: Told): { text: string; needsSomeone: boolean } {
  const words = {
    sending: `Sending to ${name}…`,
    sent: `Sent to ${name}. It answers here when its run is done.`,
    failed: `Failed to send to ${name}: ${reason || 'webhook rejected it.'}`,
    waiting:
      reason === NOT_CONNECTED
        ? `${name} isn't connected yet: its key was never used. It sees this once it is.`
        : `${name} checks in on its own schedule and sees this when it next checks.`,
    seen: `Seen by ${name}`,
  }
  return { text: words[status], needsSomeone: status === 'failed' }
}
