import { api } from '@varlo/backend/api'
import { useSoftZozuQuery } from '../../lib/session'

/** How many things wait for the person. Every change of a run draws whoever asks, so only the smallest pieces do. */
export function useNeedsYou(): number {
  const inbox = useSoftZozuQuery(api.inbox.get, {})
  return inbox ? inbox.needsYou.length + inbox.proposals.length : 0
}
