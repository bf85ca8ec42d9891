import type { BridgeMessageOf, VudTab } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { differs } from '../rows'
import { isPrivateTo } from '../runs/rights'
import type { Viewer } from '../runs/viewer'
import { machineChanged } from '../tasks/queue'
import { goingTerminalsOn } from '../terminals/terminals'

const MAX_TABS = 200
// A tab's command may hold a whole prompt.
const MAX_TEXT_LENGTH = 300

export interface ListedTab extends Omit<VudTab, 'terminalRef'> {
  shared: boolean
  terminalId?: Id<'terminals'>
  kind?: 'run' | 'tab'
}

export function vudFoundOn(ctx: QueryCtx, machineId: Id<'machines'>) {
  return ctx.db
    .query('vudFound')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
}

export async function showFound(ctx: QueryCtx, viewer: Viewer, machineId: Id<'machines'>) {
  const { running = false, otherTabs = 0, tabs: found = [] } = (await vudFoundOn(ctx, machineId)) ?? {}
  const terminals = await goingTerminalsOn(ctx, machineId)
  const tabs: ListedTab[] = []
  for (const { terminalRef: _ref, ...tab } of found) {
    const terminal = terminals.find(({ tabRef }) => tabRef === tab.tabRef)
    if (terminal && (await isPrivateTo(viewer, terminal))) continue
    tabs.push({ ...tab, shared: terminal !== undefined, terminalId: terminal?._id, kind: terminal?.inVud })
  }
  return { running, otherTabs, tabs }
}

export async function takeFoundTabs(ctx: MutationCtx, machine: Doc<'machines'>, report: BridgeMessageOf<'vud_found'>) {
  const fields = { running: report.running, otherTabs: report.otherTabs, tabs: report.tabs.slice(0, MAX_TABS).map(cut) }
  const known = await vudFoundOn(ctx, machine._id)
  if (!known) await ctx.db.insert('vudFound', { machineId: machine._id, ...fields })
  else if (differs(known, fields)) await ctx.db.patch(known._id, fields)
  if (machine.vudRunning === report.running) return
  await ctx.db.patch(machine._id, { vudRunning: report.running })
  await machineChanged(ctx, machine._id, 'vud_')
}

function cut({ session, title, command, cwd, ...refs }: VudTab): VudTab {
  const short = (text: string) => cutWhole(text, MAX_TEXT_LENGTH)
  return { ...refs, session: short(session), title: short(title), command: short(command), cwd: cwd && short(cwd) }
}
