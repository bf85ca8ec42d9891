import { type Access, accessRank } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { ACCESS_META } from '../../lib/accessWords'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../call/refuse'
import { mayChangeMachine } from '../machines/machines'
import { accountableId } from '../members/memberRefs'
import { getMember } from '../members/members'
import { dropWheelRequests, personDrivingOn, requireReachable, setDriver } from './control'
import { goingTerminalsOn } from './terminals'

type Terminal = Doc<'terminals'>

/** Its starter sets any level that the machine allows; whoever the machine belongs to only lowers it. */
export async function chooseAccess(ctx: MutationCtx, member: Doc<'members'>, terminal: Terminal, access: Access) {
  const machine = await requireReachable(ctx, terminal)
  const isStarter = terminal.startedBy === member._id
  if (!isStarter && !(await mayChangeMachine(ctx, member, machine))) {
    refuse('forbidden', 'Only whoever started this terminal can change its access.')
  }
  if (access === terminal.access) return
  if (!isStarter && isAbove(access, terminal.access)) {
    refuse('forbidden', 'Only whoever started this terminal can open it up.')
  }
  if (isAbove(access, machine.mostOpenAccess)) {
    refuse('forbidden', `${machine.name} allows up to ${ACCESS_META[machine.mostOpenAccess].label}.`)
  }
  if (isStarter) await writeAccess(ctx, terminal, { access, loweredFrom: undefined })
  else await lowerAccess(ctx, terminal, access)
  await queueToBridge(ctx, machine, { type: 'change_access', terminalId: terminal._id, access })
}

/** The bridge only ever brings a level down: a report of a higher one is older than the room's last change. */
export async function takeClampedAccess(ctx: MutationCtx, terminal: Terminal, access: Access): Promise<void> {
  if (isAbove(terminal.access, access)) await lowerAccess(ctx, terminal, access)
}

export async function keepTerminalsWithin(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  for (const terminal of await goingTerminalsOn(ctx, machine._id)) await keepWithinMachine(ctx, terminal, machine)
}

/** After the machine's settings changed. The work goes on either way. */
export async function keepWithinMachine(ctx: MutationCtx, terminal: Terminal, machine: Doc<'machines'>) {
  const access = machine.mostOpenAccess
  if (isAbove(terminal.access, access)) {
    await lowerAccess(ctx, terminal, access)
    await queueToBridge(ctx, machine, { type: 'change_access', terminalId: terminal._id, access })
  }
  const person = await personDrivingOn(ctx, machine)
  const driver = terminal.driver && (await getMember(ctx, terminal.driver))
  if (person && (!driver || accountableId(driver) !== person._id)) await setDriver(ctx, terminal, person)
}

function lowerAccess(ctx: MutationCtx, terminal: Terminal, access: Access): Promise<void> {
  return writeAccess(ctx, terminal, { access, loweredFrom: terminal.loweredFrom ?? terminal.access })
}

async function writeAccess(ctx: MutationCtx, terminal: Terminal, fields: Pick<Terminal, 'access' | 'loweredFrom'>) {
  await ctx.db.patch(terminal._id, fields)
  // Below Ask for control the driver couldn't grant them.
  if (isAbove('drive', fields.access)) await dropWheelRequests(ctx, terminal._id)
}

function isAbove(access: Access, other: Access): boolean {
  return accessRank(access) > accessRank(other)
}
