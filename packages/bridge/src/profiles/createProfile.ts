import type { Received } from '@varlo/protocol'
import { retryDelay } from '@varlo/protocol/retryDelay'
import type { Outbox } from '../link/outbox'
import type { Machine } from '../sharing/machineRules'
import type { ProfileKeeper } from './keeper'

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 60_000

type Needs = { machine: Machine; profiles: ProfileKeeper; outbox: Outbox }

/** The room waits for a word of it. So where it fails, perhaps on a full disk, it is tried again beside other orders. */
export async function createProfile(needs: Needs, message: Received<'create_profile'>, failures = 0): Promise<void> {
  const { machine, profiles, outbox } = needs
  const { profileId, expiresAt: asked } = message
  if (!Number.isFinite(asked)) throw new Error('Invalid profile expiry')
  if (profiles.wasDeleted(profileId)) return
  try {
    const expiresAt = await profiles.create(profileId, Math.min(asked, Date.now() + machine.limits.longestProfileMs))
    await outbox.emit({ type: 'profile_created', profileId, expiresAt })
  } catch (error) {
    const again = () => createProfile(needs, message, failures + 1).catch(() => {})
    setTimeout(again, retryDelay(failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS)).unref()
    throw error
  }
}
