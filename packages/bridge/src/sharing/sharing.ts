import type { MachineLimits } from '@varlo/protocol'
import { validateLimits } from '../config'
import type { Outbox } from '../link/outbox'
import type { Machine } from './machineRules'
import type { BridgePart } from './part'
import type { SharingState } from './sharingState'

type SharingNeeds = {
  parts: BridgePart[]
  sharing: SharingState
  machine: Machine
  outbox: Outbox
  dropToken?(): Promise<unknown>
}

export function stopSharing({ sharing, parts }: SharingNeeds, by: 'machine' | 'zozu' = 'machine'): void {
  sharing.stop(by)
  for (const part of parts) part.stopSharing?.()
}

export async function resumeSharing({ sharing, parts }: SharingNeeds): Promise<void> {
  if (sharing.isOn) return
  sharing.resume()
  for (const part of parts) if (sharing.isOn) await part.resumeSharing?.()
}

/**
 * Lower limits bring access down. They end no terminal and shorten no profile. They hold at once, and never wait for
 * the room to hear of them.
 */
export async function setLimits({ machine, parts, outbox }: SharingNeeds, asked: unknown): Promise<MachineLimits> {
  const limits = validateLimits(asked)
  machine.limits = limits
  for (const part of parts.toReversed()) await part.limitsChanged?.(limits)
  void outbox.emit({ type: 'limits_changed', limits })
  return limits
}

export async function unlink(needs: SharingNeeds): Promise<void> {
  stopSharing(needs)
  for (const part of needs.parts) await part.unlink?.()
  await needs.dropToken?.()
}
