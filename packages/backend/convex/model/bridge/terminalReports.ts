import { type BridgeMessageOf, minAccess } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { normalizeRepo } from '../../lib/repos'
import { logActivity } from '../activity/activity'
import { voiceOf } from '../machines/voice'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { addRun, changeRun } from '../runs/lifecycle'
import { workTitle } from '../runs/runs'
import { tellBridgeOfWaiting } from '../runs/waitingMessages'
import { takeClampedAccess } from '../surfaces/access'
import { setDriver } from '../surfaces/control'
import { queuedRunStarted } from '../tasks/queue'
import { addTerminal } from '../terminals/adding'
import { askToStop, type Ending } from '../terminals/ending'
import { terminalSurface } from '../terminals/surface'
import { findTerminalOn, isOver } from '../terminals/terminals'
import { queueToBridge } from './inbox'

const MAX_TITLE_LENGTH = 300

type Started = BridgeMessageOf<'terminal_started'>

export async function terminalStarted(ctx: MutationCtx, machine: Doc<'machines'>, report: Started): Promise<void> {
  const terminal = await findTerminalOn(ctx, machine._id, report.terminalId ?? report.localRef)
  if (report.terminalId === undefined) {
    const isSharedAnew = terminal && isOver(terminal) && report.tool === 'vud'
    if (terminal && !isSharedAnew) await link(ctx, machine, terminal, report.localRef)
    else if (!machine.sharingStopped) await addSharedTerminal(ctx, machine, report)
    return
  }
  if (!terminal || terminal.status === 'live') return
  // The room has given this start up. Left alone, its program would run on where nobody sees it.
  if (isOver(terminal)) return askToStop(ctx, terminal)

  const run = await getRow(ctx, terminal.runId)
  const title = (await workTitle(ctx, run)) ?? shortTitle(report)
  await ctx.db.patch(terminal._id, {
    status: 'live',
    title,
    cwd: report.cwd,
    tabRef: report.vud?.tabRef ?? terminal.tabRef,
    firstPrompt: undefined,
  })
  await changeRun(ctx, run, { folder: report.cwd })
  await takeClampedAccess(ctx, terminalSurface(terminal), report.access)
  await queuedRunStarted(ctx, run)
  await tellBridgeOfWaiting(ctx, run)
}

export function endingOf({ reason = 'exited', exitCode, signal }: BridgeMessageOf<'terminal_ended'>): Ending {
  const code = signal === undefined ? exitCode : 128 + signal
  if (reason !== 'exited') return { state: 'stopped', exitCode: code, withBridge: reason === 'bridge_stopped' }
  return { state: code ? 'failed' : 'done', exitCode: code }
}

/** Shared from the computer itself: whoever linked the machine drives, answers and stops it. */
async function addSharedTerminal(ctx: MutationCtx, machine: Doc<'machines'>, report: Started): Promise<void> {
  const starter = await getMember(ctx, machine.linkedBy)
  const voice = await voiceOf(ctx, machine)
  const run = await addRun(ctx, {
    teamId: machine.teamId,
    machineId: machine._id,
    // The bridge names its adapters, the room its harnesses.
    harness: report.tool === 'claude' ? 'claude-code' : report.tool,
    repo: report.repo && normalizeRepo(report.repo),
    folder: report.cwd,
    startedBy: starter._id,
    starterName: starter.name,
    voice,
  })
  const access = minAccess(report.access, machine.mostOpenAccess)
  const terminal = await addTerminal(ctx, run, machine, {
    status: 'live',
    localRef: report.localRef,
    inVud: report.vud && 'tab',
    tabRef: report.vud?.tabRef,
    title: shortTitle(report),
    cwd: report.cwd,
    startedBy: starter._id,
    access,
    loweredFrom: access === report.access ? undefined : report.access,
    usesSlot: false,
  })
  await ctx.db.patch(terminal._id, { startSeq: await link(ctx, machine, terminal, report.localRef) })
  if (access !== report.access) {
    await queueToBridge(ctx, machine, { type: 'change_access', terminalId: terminal._id, access })
  }
  // A team machine outlasts whoever linked it, and a driver who has left could never hand control on.
  if (starter.removedAt !== undefined) await setDriver(ctx, terminalSurface(terminal), undefined)
  else await logActivity(ctx, voice ? await getMember(ctx, voice) : starter, 'run.started', run._id)
}

function link(ctx: MutationCtx, machine: Doc<'machines'>, terminal: Doc<'terminals'>, localRef: string) {
  return queueToBridge(ctx, machine, { type: 'terminal_linked', localRef, terminalId: terminal._id })
}

/** The bridge's title is the whole command line, which may be a script. */
function shortTitle({ title }: Started): string {
  return [...title].slice(0, MAX_TITLE_LENGTH).join('')
}
