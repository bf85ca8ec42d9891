import { type Access, type ActorRef, accessRank, isAccess, type MachineLimits, minAccess } from '@varlo/protocol'

/** What this computer allows, whatever the room asks. `belongsTo` is null or absent on a machine of the whole team. */
export type Machine = { limits: MachineLimits; belongsTo?: string | null; linkedBy?: string }

/** A level off the scale would rank lowest and slip through the clamp, so it is checked first. */
export function allowedAccess(asked: string, { limits }: Machine): Access {
  if (!isAccess(asked)) throw new Error('Invalid access')
  return minAccess(asked, limits.mostOpenAccess)
}

/** Below `drive`, a personal computer runs only what its person, or an agent they answer for, starts. */
export function refusesStart(machine: Machine, startedBy: ActorRef, accountable?: ActorRef): boolean {
  if (!machine.belongsTo || letsTeammatesDrive(machine.limits.mostOpenAccess)) return false
  return !isOwner(machine, startedBy) && !isOwner(machine, accountable)
}

export function usesSlot(machine: Machine, startedBy: ActorRef): boolean {
  return !isOwner(machine, startedBy)
}

export function mayDrive(machine: Machine, surface: { access: Access; startedBy: ActorRef }, member: ActorRef) {
  return (
    letsTeammatesDrive(surface.access) || member.memberId === surface.startedBy.memberId || isOwner(machine, member)
  )
}

export function letsTeammatesDrive(access: Access): boolean {
  return accessRank(access) >= accessRank('drive')
}

function isOwner({ belongsTo }: Machine, member?: ActorRef): boolean {
  return member !== undefined && member.memberId === belongsTo
}
