import type { BridgeMessage, RunSource } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { takeLimits } from '../machines/settings'
import { profileCreated, profileExpired } from '../profiles/profiles'
import { getRow } from '../rows'
import { findClaimOf, settleClaim } from '../runs/claims'
import { changeRun, takeReportedState } from '../runs/lifecycle'
import { isSpaceReport, takeFoundSpaces, takeSpaceReport } from '../spaces/reports'
import { takeClampedAccess } from '../surfaces/access'
import { driverRejected } from '../surfaces/control'
import { machineChanged } from '../tasks/queue'
import { endTerminal, failTerminal } from '../terminals/ending'
import { keepSize } from '../terminals/input'
import { appendOutput } from '../terminals/output'
import { terminalSurface } from '../terminals/surface'
import { findTerminalOn, isOver } from '../terminals/terminals'
import { isThreadReport, takeThreadRejection, takeThreadReport, takeThreadState } from '../threads/reports'
import { findThreadOn, isOpen } from '../threads/threads'
import { takeFoundTabs } from '../vud/found'
import { registerMachine, takeFeatures, takeT3Status } from './registration'
import { endingOf, terminalStarted } from './terminalReports'

// Every watcher's window draws a screen of the size reported.
const MAX_CELLS = 2_000

/** Which home a bridge runs in is asked before it may report anything. */
type Report = Exclude<BridgeMessage, { type: 'bridge_home' }>
type TerminalReport = Extract<BridgeMessage, { terminalId: string }>

/**
 * Any refusal ends an older bridge for good, so nothing here refuses: a report about something that is gone, has ended or is
 * another machine's is passed over.
 */
export async function takeReport(ctx: MutationCtx, machineId: Id<'machines'>, report: Report): Promise<void> {
  if (isThreadReport(report)) return takeThreadReport(ctx, machineId, report)
  if (isSpaceReport(report)) return takeSpaceReport(ctx, machineId, report)
  switch (report.type) {
    case 'register_machine':
      return registerMachine(ctx, await getRow(ctx, machineId), report)
    case 'limits_changed':
      await takeLimits(ctx, await getRow(ctx, machineId), report.limits)
      return machineChanged(ctx, machineId)
    case 'tools_changed':
      return ctx.db.patch(machineId, { tools: report.tools })
    case 'bridge_features':
      return takeFeatures(ctx, await getRow(ctx, machineId), report.features)
    case 't3_status':
      return takeT3Status(ctx, await getRow(ctx, machineId), report)
    case 'spaces_found':
      return takeFoundSpaces(ctx, machineId, report.spaces)
    case 'vud_found':
      return takeFoundTabs(ctx, await getRow(ctx, machineId), report)
    case 'profile_created':
      return profileCreated(ctx, machineId, report)
    case 'profile_expired':
      return profileExpired(ctx, machineId, report)
    case 'terminal_started':
      return terminalStarted(ctx, await getRow(ctx, machineId), report)
    case 'terminal_start_failed':
    case 'terminal_output':
    case 'terminal_access':
    case 'terminal_size':
    case 'input_rejected':
    case 'terminal_ended': {
      const terminal = await findTerminalOn(ctx, machineId, report.terminalId)
      if (terminal && !isOver(terminal)) await takeTerminalReport(ctx, terminal, report)
      if (terminal || report.type !== 'input_rejected') return
      // A thread's refusals name it in the same field.
      const thread = await findThreadOn(ctx, machineId, report.terminalId)
      if (thread) await takeThreadRejection(ctx, thread, report)
      return
    }
    case 'run_state_changed': {
      if (report.source.kind === 'thread') return takeThreadState(ctx, machineId, report.source.threadRef, report)
      const run = await findGoingRun(ctx, machineId, report.source)
      if (run) await takeReportedState(ctx, run, report)
      return
    }
    case 'run_hearing': {
      const run = await findGoingRun(ctx, machineId, report.source)
      if (run) await changeRun(ctx, run, { hearing: report.hearing })
      return
    }
    case 'run_message_result': {
      const claim = await findClaimOf(ctx, machineId, report.claimId)
      if (claim) await settleClaim(ctx, claim, report.status, report.how)
      return
    }
    default:
      return report satisfies never
  }
}

async function takeTerminalReport(ctx: MutationCtx, terminal: Doc<'terminals'>, report: TerminalReport): Promise<void> {
  switch (report.type) {
    case 'terminal_output':
      return appendOutput(ctx, terminal._id, report)
    case 'terminal_access':
      return takeClampedAccess(ctx, terminalSurface(terminal), report.access)
    case 'terminal_size': {
      const { cols, rows } = report
      const isDrawable = [cols, rows].every((cells) => Number.isInteger(cells) && cells > 0 && cells <= MAX_CELLS)
      return isDrawable ? keepSize(ctx, terminal._id, { cols, rows }) : undefined
    }
    case 'terminal_ended':
      return endTerminal(ctx, terminal, endingOf(report))
    case 'terminal_start_failed':
      if (terminal.status === 'starting') await failTerminal(ctx, terminal, report.reason)
      return
    case 'input_rejected':
      if (report.reason === 'driver_change_rejected')
        await driverRejected(ctx, terminalSurface(terminal), report.memberId)
      return
    default:
      return report satisfies never
  }
}

async function findGoingRun(ctx: QueryCtx, machineId: Id<'machines'>, source: RunSource) {
  if (source.kind === 'thread') {
    const thread = await findThreadOn(ctx, machineId, source.threadRef)
    return thread && isOpen(thread) ? thread.run : null
  }
  const terminal = await findTerminalOn(ctx, machineId, source.terminalId)
  return terminal && !isOver(terminal) ? getRow(ctx, terminal.runId) : null
}
