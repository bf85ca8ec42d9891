import type { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import {
  type HarnessId,
  isHarness,
  profileRefusal,
  STARTABLE_HARNESSES,
  takesFirstPrompt,
  terminalModes,
  threadRefusal,
} from '@varlo/backend/lib/harnesses'
import { defaultMachine, machineBlock, vudBlock } from '@varlo/backend/lib/machineRules'
import { modeBlock } from '@varlo/backend/lib/permissionModes'
import { type Access, minAccess, RUNTIME_MODES, type RuntimeMode } from '@varlo/protocol/scales'
import type { Machine, Run } from '../../../lib/room/records'
import type { TeamArgs } from '../../../lib/session'
import { mineOn } from '../../../lib/work/work'

/** What starts a run like an earlier one. */
export interface RunAgain {
  harness: HarnessId
  machineId: Id<'machines'>
  repo?: string
  via?: Choices['via']
  runId?: Run['runId']
  terminalId?: Run['terminalId']
}

export interface Choices {
  harness: HarnessId
  via: 'terminal' | 'thread' | 'vud'
  /** The first message of a thread, or of an agent in Vud. Absent until the person writes: an earlier run's stands in. */
  prompt?: string
  machineId?: Id<'machines'>
  /** Absent until the person chooses: then the project's first repository stands in. */
  repo?: string
  profileId?: Id<'profiles'>
  access: Access
  mode: RuntimeMode
}

/** Nothing for what was only shared or reported: nobody here could start that program. */
export function runAgain({ runId, harness, machine, repo, terminalId, spaceId, joined }: Run): RunAgain | undefined {
  if (!isHarness(harness) || !machine || spaceId || joined) return undefined
  return { harness, machineId: machine.machineId, repo, runId, terminalId, via: terminalId ? 'terminal' : 'thread' }
}

export function firstChoices(from: RunAgain | undefined): Choices {
  return {
    harness: from?.harness ?? 'claude-code',
    via: from?.via ?? 'terminal',
    machineId: from?.machineId,
    repo: from?.repo,
    access: 'watch',
    mode: 'approval-required',
  }
}

/** What a bridge calls the harnesses that it looks for on its machine. The others it doesn't know. */
const TOOLS: Partial<Record<HarnessId, string>> = {
  'claude-code': 'claude',
  codex: 'codex',
  'hermes-agent': 'hermes-agent',
}

/** Whether the machine's bridge looked for the harness in vain. */
export function isMissing(harness: HarnessId, machine: Machine | undefined): boolean {
  const tool = TOOLS[harness]
  return Boolean(tool && machine?.online && !machine.tools.includes(tool))
}

/** Brings the choices within what the machines and the harness allow now. The same object when they already are. */
export function withinLimits(choices: Choices, machines: readonly Machine[], me: string): Choices {
  const { mode, access } = choices
  const isMine = (machine: Machine) => mineOn(machine, me)
  const isThread = choices.via === 'thread' && !threadRefusal(choices.harness)
  const chosen = machines.find(({ machineId }) => machineId === choices.machineId)
  const machine =
    chosen && !machineBlock(chosen, isMine(chosen), isThread) ? chosen : defaultMachine(machines, isMine, isThread)
  const harness = choices.machineId ? choices.harness : firstHarness(choices.harness, machine)
  const blocks = { terminal: undefined, thread: threadRefusal(harness), vud: vudBlock(machine) }
  const via = blocks[choices.via] ? 'terminal' : choices.via
  const isModeBlocked = modeBlock(mode, { cap: machine?.mostPermissiveMode, modes: modesFor({ harness, via }) })
  const allowed: Choices = {
    ...choices,
    harness,
    via,
    machineId: machine?.machineId,
    profileId: machine && machine === chosen && !profileRefusal(harness) ? choices.profileId : undefined,
    access: machine ? minAccess(access, machine.mostOpenAccess) : access,
    mode: isModeBlocked ? 'approval-required' : mode,
  }
  const isSame = (['harness', 'via', 'machineId', 'profileId', 'access', 'mode'] as const).every(
    (key) => allowed[key] === choices[key],
  )
  return isSame ? choices : allowed
}

/** On the first machine that is offered: the one asked for, unless only others were found there. */
function firstHarness(wanted: HarnessId, machine: Machine | undefined): HarnessId {
  if (!isMissing(wanted, machine)) return wanted
  return STARTABLE_HARNESSES.find((harness) => TOOLS[harness] && !isMissing(harness, machine)) ?? wanted
}

export function modesFor({ harness, via }: Pick<Choices, 'harness' | 'via'>): readonly RuntimeMode[] {
  if (via === 'vud') return []
  return via === 'thread' ? RUNTIME_MODES : terminalModes(harness)
}

export function takesPrompt({ harness, via }: Pick<Choices, 'harness' | 'via'>): boolean {
  return via === 'thread' || (via === 'vud' && takesFirstPrompt(harness))
}

export function startArguments(
  { harness, via, prompt, profileId, access, mode }: Choices,
  { machineId }: Machine,
  repo: string,
): TeamArgs<typeof api.runs.start> {
  const runtimeMode = mode === 'approval-required' ? undefined : mode
  const start = { via, harness, machineId, repo: repo.trim() || undefined, runtimeMode }
  if (via === 'terminal') return { ...start, access, profileId }
  const first = { prompt: takesPrompt({ harness, via }) && prompt?.trim() ? prompt : undefined }
  return via === 'vud' ? { ...start, ...first, access } : { ...start, ...first }
}
