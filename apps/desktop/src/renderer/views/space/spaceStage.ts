import type { SharedSpace, SpaceGrant } from '../../lib/room/records'

const FAIL_TEXT = new Map([
  ['space_not_shared', 'bridge stopped sharing this Space'],
  ['sharing_stopped', 'sharing is stopped on its machine'],
  ['space_stopped', "it isn't running"],
  ['unreachable', "Cua can't reach this Space"],
  ['cua_failed', "Cua didn't respond"],
  ['wheel_moved', 'control changed while opening'],
])

export type Stage =
  | { kind: 'opening'; note?: string }
  | { kind: 'ended' }
  | { kind: 'stopped'; power: string; machine: string }
  | { kind: 'failed'; reason: string }
  | { kind: 'unreachable'; machine: string }
  | { kind: 'ready'; frameUrl: string; interactive: boolean }

/** What became of the grant's addresses on this computer. */
export type Forwarded = { frameUrl: string } | 'unreachable' | 'no_desktop' | undefined

type Space = Pick<SharedSpace, 'status' | 'power'> & { machine?: { name: string } }

export function isLive({ status }: Space): boolean {
  return status === 'starting' || status === 'live'
}

/** A grant that failed is asked for again only by the person. */
export function needsView({ status, power }: Space, grant: SpaceGrant | null, isDriver: boolean): boolean {
  if (status !== 'live' || power !== 'running') return false
  return !grant || grant.status === 'closed' || (grant.status !== 'failed' && grant.interactive !== isDriver)
}

export function stageOf(space: Space, grant: SpaceGrant | null | undefined, forwarded: Forwarded): Stage {
  const machine = space.machine?.name ?? 'its machine'
  if (!isLive(space)) return { kind: 'ended' }
  if (space.power !== 'running') return { kind: 'stopped', power: space.power, machine }
  if (grant?.status === 'failed') {
    const { failReason = '' } = grant
    return { kind: 'failed', reason: FAIL_TEXT.get(failReason) ?? (failReason.trim().replace(/\.+$/, '') || 'unknown') }
  }
  if (forwarded === 'unreachable') return { kind: 'unreachable', machine }
  if (forwarded === 'no_desktop') return { kind: 'opening', note: 'Spaces require the desktop app.' }
  if (forwarded && grant) return { kind: 'ready', ...forwarded, interactive: grant.interactive }
  const hasMoved = grant?.closedReason === 'wheel_moved'
  return { kind: 'opening', note: hasMoved ? 'Control changed. Reopening Space…' : undefined }
}
