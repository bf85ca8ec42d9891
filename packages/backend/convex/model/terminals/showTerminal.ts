import type { Access } from '@varlo/protocol'
import { FIRST_TERMINAL_SIZE, type TerminalSize } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { MemberRef } from '../members/memberRefs'
import { isPrivateTo } from '../runs/rights'
import { MAX_LISTED_RUNS } from '../runs/runs'
import type { Viewer } from '../runs/viewer'
import { watchersOf } from '../surfaces/watching'
import { screenOf } from './terminals'

export interface TerminalRow {
  terminalId: Id<'terminals'>
  runId: Id<'runs'>
  title: string
  tool: string
  status: Doc<'terminals'>['status']
  driver?: MemberRef
  startedBy: MemberRef
  usesSlot: boolean
  access: Access
  loweredFrom?: Access
  /** Absent once the machine is unlinked. */
  machine?: { machineId: Id<'machines'>; name: string; mostOpenAccess: Access }
}

export interface SharedTerminal extends TerminalRow {
  cwd?: string
  inVud?: Doc<'terminals'>['inVud']
  responderScreenId?: string
  /** What its program was last given. */
  size: TerminalSize
  watching: MemberRef[]
  /** The newest chunk's number, in steps of four. */
  outputSeq: number
  exitCode?: number
  failReason?: string
  /** Of one that hasn't started. */
  firstPrompt?: string
}

export async function listTerminals(viewer: Viewer, terminals: Doc<'terminals'>[]) {
  const rows: TerminalRow[] = []
  for (const terminal of terminals) {
    if (!(await isPrivateTo(viewer, terminal))) rows.push(await terminalRow(viewer, terminal))
  }
  return rows
}

export async function drivenTerminals(ctx: QueryCtx, viewer: Viewer) {
  const terminals = await ctx.db
    .query('terminals')
    .withIndex('by_driver_ended', (q) => q.eq('driver', viewer.member._id).eq('endedAt', undefined))
    .take(MAX_LISTED_RUNS)
  const handedOver = new Set(terminals.filter(({ hasChangedHands }) => hasChangedHands).map(({ _id }) => _id))
  return (await listTerminals(viewer, terminals)).map((row) => ({
    ...row,
    hasChangedHands: handedOver.has(row.terminalId),
  }))
}

export async function showTerminal(ctx: QueryCtx, viewer: Viewer, terminal: Doc<'terminals'>): Promise<SharedTerminal> {
  const { responderScreenId, outputStep, size = FIRST_TERMINAL_SIZE } = await screenOf(ctx, terminal._id)
  const watchers = await watchersOf(ctx, terminal._id)
  return {
    ...(await terminalRow(viewer, terminal)),
    cwd: terminal.cwd,
    inVud: terminal.inVud,
    responderScreenId,
    size,
    watching: await Promise.all(watchers.map((watcher) => viewer.memberRef(watcher.memberId))),
    outputSeq: outputStep,
    exitCode: terminal.exitCode,
    failReason: terminal.failReason,
    firstPrompt: terminal.firstPrompt,
  }
}

async function terminalRow(viewer: Viewer, terminal: Doc<'terminals'>): Promise<TerminalRow> {
  const { _id: terminalId, runId, title, tool, status, usesSlot, access, loweredFrom } = terminal
  const machine = await viewer.linkedMachine(terminal.machineId)
  return {
    terminalId,
    runId,
    title,
    tool,
    status,
    driver: terminal.driver && (await viewer.memberRef(terminal.driver)),
    startedBy: await viewer.memberRef(terminal.startedBy),
    usesSlot,
    access,
    loweredFrom,
    machine: machine && { machineId: machine._id, name: machine.name, mostOpenAccess: machine.mostOpenAccess },
  }
}
