import { type Access, minAccess } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { requireSharing } from '../machines/machines'
import { voiceOf } from '../machines/voice'
import { named } from '../members/memberRefs'
import { addRun } from '../runs/lifecycle'
import { requireMayUnshare } from '../surfaces/access'
import { addTerminal } from '../terminals/adding'
import { stopTerminal } from '../terminals/ending'
import { terminalSurface } from '../terminals/surface'
import { goingTerminalsOn, isOver } from '../terminals/terminals'
import { vudFoundOn } from './found'

export async function shareTab(
  ctx: MutationCtx,
  member: Doc<'members'>,
  machine: Doc<'machines'>,
  { tabRef, access: askedAccess }: { tabRef: string; access: Access },
): Promise<Id<'terminals'>> {
  const shared = (await goingTerminalsOn(ctx, machine._id)).find((terminal) => terminal.tabRef === tabRef)
  if (shared) return shared._id
  requireSharing(machine)
  const { title } =
    (await vudFoundOn(ctx, machine._id))?.tabs.find((tab) => tab.tabRef === tabRef) ??
    refuse('not_found', "That tab isn't open any more.")

  const run = await addRun(ctx, {
    teamId: machine.teamId,
    machineId: machine._id,
    title,
    harness: 'vud',
    startedBy: member._id,
    starterName: member.name,
    voice: await voiceOf(ctx, machine),
  })
  await logActivity(ctx, member, 'run.started', run._id)
  const access = minAccess(askedAccess, machine.mostOpenAccess)
  const { _id: terminalId } = await addTerminal(ctx, run, machine, {
    status: 'starting',
    inVud: 'tab',
    tabRef,
    title,
    startedBy: member._id,
    access,
    loweredFrom: access === askedAccess ? undefined : askedAccess,
    usesSlot: false,
  })
  const message = { type: 'share_vud_tab', terminalId, tabRef, sharedBy: named(member), access } as const
  await ctx.db.patch(terminalId, { startSeq: await queueToBridge(ctx, machine, message) })
  return terminalId
}

/** The bridge ends only the sharing of a tab that a person opened. */
export async function unshareTab(ctx: MutationCtx, member: Doc<'members'>, terminal: Doc<'terminals'>): Promise<void> {
  if (terminal.inVud !== 'tab') refuse('conflict', 'This is a run. Stop the run instead.')
  await requireMayUnshare(ctx, member, terminalSurface(terminal))
  if (!isOver(terminal)) await stopTerminal(ctx, terminal)
}
