import { type Access, type MachineLimits, type RuntimeMode, VUD_TABS_TOOL } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { CloudMachine } from '../../lib/cloudRules'
import type { OwnedMachine } from '../../lib/machineRules'
import { byName } from '../../lib/nameOrder'
import { cloudOf, showCloud } from '../cloudMachines/states'
import { accountableId, type MemberName, named } from '../members/memberRefs'
import { getMember } from '../members/members'
import { goingTerminalsIn, goingTerminalsOn } from '../terminals/terminals'
import { machinesOf } from './machines'

/** What stays as it is when a run starts or ends there. */
export interface LinkedMachine extends OwnedMachine<MemberName> {
  machineId: Id<'machines'>
  name: string
  hostname?: string
  os?: string
  tools: string[]
  online: boolean
  lastSeenAt?: number
  mostOpenAccess: Access
  mostPermissiveMode: RuntimeMode
  slots: number
  longestProfileMs: number
  limits?: MachineLimits
  sharingStopped: boolean
  t3?: Doc<'machines'>['t3']
  vud?: { available: boolean; running?: boolean }
  cloud?: CloudMachine
}

export interface Machine extends LinkedMachine {
  slotsInUse: number
  liveTerminals: number
}

/** Every start and end of a run in the team has this read again. */
export async function listMachines(ctx: QueryCtx, viewer: Doc<'members'>): Promise<Machine[]> {
  const terminals = await goingTerminalsIn(ctx, viewer.teamId)
  return (await listLinked(ctx, viewer)).map((machine) => withUse(machine, terminals))
}

export async function listLinked(ctx: QueryCtx, viewer: Doc<'members'>): Promise<LinkedMachine[]> {
  const machines = await machinesOf(ctx, viewer.teamId)
  const distance = ({ ownerId }: Doc<'machines'>) => (ownerId === accountableId(viewer) ? 0 : ownerId ? 2 : 1)
  machines.sort((a, b) => distance(a) - distance(b) || byName(a.name, b.name))
  return Promise.all(machines.map((machine) => showLinked(ctx, machine)))
}

export async function showMachine(ctx: QueryCtx, machine: Doc<'machines'>): Promise<Machine> {
  return withUse(await showLinked(ctx, machine), await goingTerminalsOn(ctx, machine._id))
}

/** The terminals may be other machines' too. */
function withUse(machine: LinkedMachine, terminals: Doc<'terminals'>[]): Machine {
  const own = terminals.filter(({ machineId }) => machineId === machine.machineId)
  return { ...machine, slotsInUse: own.filter(({ usesSlot }) => usesSlot).length, liveTerminals: own.length }
}

async function showLinked(ctx: QueryCtx, machine: Doc<'machines'>): Promise<LinkedMachine> {
  const cloud = await cloudOf(ctx, machine)
  return {
    machineId: machine._id,
    name: machine.name,
    ...(await ownedMachine(ctx, machine)),
    hostname: machine.hostname,
    os: machine.os,
    tools: machine.tools,
    online: machine.online,
    lastSeenAt: machine.lastSeenAt,
    mostPermissiveMode: machine.mostPermissiveMode,
    slots: machine.slots,
    longestProfileMs: machine.longestProfileMs,
    limits: machine.limits,
    sharingStopped: machine.sharingStopped,
    t3: machine.t3,
    vud: { available: machine.tools.includes(VUD_TABS_TOOL), running: machine.vudRunning },
    cloud: cloud && showCloud(cloud),
  }
}

/** As much of a machine as the rules of control read. */
export async function ownedMachine(ctx: QueryCtx, machine: Doc<'machines'>): Promise<OwnedMachine<MemberName>> {
  const owner = machine.ownerId && (await getMember(ctx, machine.ownerId))
  return {
    belongsTo: owner ? { kind: 'person', member: named(owner) } : { kind: 'team' },
    mostOpenAccess: machine.mostOpenAccess,
  }
}
