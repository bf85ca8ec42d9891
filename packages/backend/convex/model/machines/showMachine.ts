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

export interface Machine extends OwnedMachine<MemberName> {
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
  slotsInUse: number
  liveTerminals: number
  longestProfileMs: number
  limits?: MachineLimits
  sharingStopped: boolean
  t3?: Doc<'machines'>['t3']
  vud?: { available: boolean; running?: boolean }
  cloud?: CloudMachine
}

export async function listMachines(ctx: QueryCtx, viewer: Doc<'members'>): Promise<Machine[]> {
  const machines = await machinesOf(ctx, viewer.teamId)
  const distance = ({ ownerId }: Doc<'machines'>) => (ownerId === accountableId(viewer) ? 0 : ownerId ? 2 : 1)
  machines.sort((a, b) => distance(a) - distance(b) || byName(a.name, b.name))
  const terminals = await goingTerminalsIn(ctx, viewer.teamId)
  return Promise.all(machines.map((machine) => showMachine(ctx, machine, terminals)))
}

/** `known` are terminals that were read already, of other machines too. */
export async function showMachine(
  ctx: QueryCtx,
  machine: Doc<'machines'>,
  known?: Doc<'terminals'>[],
): Promise<Machine> {
  const terminals = (known ?? (await goingTerminalsOn(ctx, machine._id))).filter(
    ({ machineId }) => machineId === machine._id,
  )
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
    slotsInUse: terminals.filter((terminal) => terminal.usesSlot).length,
    liveTerminals: terminals.length,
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
