import { type Access, accessRank } from '@varlo/protocol'
import { ACCESS_META } from './accessWords'

interface Named {
  memberId: string
  name: string
}

/** What the rules of control read of a row of `machines.list`. */
export interface OwnedMachine<Person extends Named = Named> {
  belongsTo: { kind: 'person'; member: Person } | { kind: 'team' }
  mostOpenAccess: Access
}

/** What the rules of starting a thread read of a row of `machines.linked`: slots are for terminals. */
export interface ThreadMachineFacts extends OwnedMachine {
  name: string
  online: boolean
  sharingStopped?: boolean | undefined
  cloud?: { state?: string | undefined } | undefined
  vud?: { available: boolean; running?: boolean | undefined } | undefined
}

/** What the rules of starting a run read of a row of `machines.list`. */
export interface MachineFacts extends ThreadMachineFacts {
  slots: number
  slotsInUse: number
}

export interface Starter {
  memberId: string
  addedBy?: { memberId: string } | undefined
}

export interface MachineBlock {
  /** A few words, for the end of the machine's row. */
  tag: string
  sentence: string
}

export const NO_FREE_SLOTS = 'No free slots.'

/** Why a machine can't take a run now, or nothing. */
export function machineBlock(machine: MachineFacts, mine: boolean, isThread = false): MachineBlock | undefined {
  const block = threadBlock(machine, mine)
  if (block || mine || isThread || slotsFree(machine) > 0) return block
  return { tag: 'No free slot', sentence: NO_FREE_SLOTS }
}

/** Why a machine can't take a thread now, or nothing. */
export function threadBlock(machine: ThreadMachineFacts, mine: boolean): MachineBlock | undefined {
  if (isBeingDeleted(machine)) return { tag: 'Being deleted', sentence: 'Being deleted.' }
  const person = mine ? undefined : personDriving(machine)
  if (person) {
    const level = ACCESS_META[machine.mostOpenAccess].label
    const sentence = `${firstName(person.name)}'s machine is set to ${level}: teammates can't start runs.`
    return { tag: `Set to ${level}`, sentence }
  }
  if (machine.sharingStopped) return { tag: 'Sharing stopped', sentence: 'Sharing is stopped.' }
  if (!machine.online && !wakesOnRun(machine)) return { tag: 'Offline', sentence: 'Bridge is offline.' }
  return undefined
}

/** A picker's first choice: a machine that is up before one that would have to start. */
export function defaultMachine<M extends MachineFacts>(
  machines: readonly M[],
  isMine: (machine: M) => boolean,
  isThread = false,
): M | undefined {
  const usable = machines.filter((machine) => !machineBlock(machine, isMine(machine), isThread))
  return usable.find((machine) => machine.online && !wakesOnRun(machine)) ?? usable[0]
}

/** Why a machine can't take a run in Vud, or nothing. */
export function vudBlock(machine: Pick<MachineFacts, 'name' | 'vud'> | undefined): string | undefined {
  if (!machine) return undefined
  if (!machine.vud?.available) {
    return `${machine.name} can't open Vud tabs: Vud isn't installed there, it runs Windows, or its Varlo Roda app is too old.`
  }
  if (machine.vud.running === false) return `Vud isn't running on ${machine.name}. Open Vud there first.`
  return undefined
}

export function slotsFree(machine: Pick<MachineFacts, 'slots' | 'slotsInUse'>): number {
  return machine.slots - machine.slotsInUse
}

export function wakesOnRun(machine: Pick<MachineFacts, 'cloud'>): boolean {
  const state = machine.cloud?.state
  return state !== undefined && state !== 'running' && !isBeingDeleted(machine)
}

export function takesOnlyItsPersonsRuns(machine: OwnedMachine, mine: boolean): boolean {
  return !mine && personDriving(machine) !== undefined
}

/** The member who drives everything on a personal machine that is set below Ask for control. */
export function personDriving<Person extends Named>(machine: OwnedMachine<Person> | undefined): Person | undefined {
  if (machine?.belongsTo.kind !== 'person') return undefined
  return isBelowDrive(machine.mostOpenAccess) ? machine.belongsTo.member : undefined
}

/** Whether a member may take back, or be handed, control of something set below Ask for control. */
export function mayDriveBelowDrive(machine: OwnedMachine | undefined, starter: Starter, memberId: string): boolean {
  const person = personDriving(machine)
  const isStarter = memberId === starter.memberId
  if (!person) return isStarter
  return memberId === person.memberId || (isStarter && starter.addedBy?.memberId === person.memberId)
}

export function isBelowDrive(access: Access): boolean {
  return accessRank(access) < accessRank('drive')
}

export function firstName(name: string): string {
  return name.trim().split(/\s+/)[0] || name
}

function isBeingDeleted({ cloud }: Pick<MachineFacts, 'cloud'>): boolean {
  return cloud?.state === 'deleting' || cloud?.state === 'deleted'
}
