import type { Received } from '@varlo/protocol'
import type { Outbox } from '../link/outbox'
import type { Machine } from '../sharing/machineRules'
import type { ProfileKeeper } from './keeper'

export async function createProfile(
  { machine, profiles, outbox }: { machine: Machine; profiles: ProfileKeeper; outbox: Outbox },
  { profileId, expiresAt: asked }: Received<'create_profile'>,
): Promise<void> {
  if (!Number.isFinite(asked)) throw new Error('Invalid profile expiry')
  const expiresAt = await profiles.create(profileId, Math.min(asked, Date.now() + machine.limits.longestProfileMs))
  await outbox.emit({ type: 'profile_created', profileId, expiresAt })
}
