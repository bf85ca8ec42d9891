import { isRuntimeMode, type ReportedRunState, type RuntimeMode } from '@varlo/protocol'
import type { T3Provider, T3Thread, T3Turns } from './records'

export const NOT_SHARED = "This T3 Code thread isn't shared from its machine."

const APPROVAL_KINDS = ['command', 'file-read', 'file-change', 'mcp-elicitation', 'permission']

/** The room's harnesses that T3 Code can run, with the provider drivers that run them. */
export const HARNESS_DRIVERS = new Map([
  ['claude-code', ['claudeAgent', 'claude']],
  ['codex', ['codex']],
  ['grok-build', ['grok']],
  ['opencode', ['opencode']],
  ['cursor', ['cursor']],
])

export function stateOf({ activityRunStatus, status }: Partial<T3Thread>): ReportedRunState {
  switch (activityRunStatus ?? status) {
    case 'running':
    case 'preparing':
    case 'queued':
    case 'starting':
    case 'waiting':
      return 'working'
    case 'completed':
      return 'done'
    case 'failed':
      return 'failed'
    case 'interrupted':
    case 'cancelled':
      return 'stopped'
    default:
      return 'unknown'
  }
}

export function asksApproval(thread: T3Thread | undefined): boolean {
  return APPROVAL_KINDS.includes(thread?.pendingRuntimeRequest?.kind ?? '')
}

export function waitsForPerson(thread: T3Thread): boolean {
  return asksApproval(thread) || thread.pendingRuntimeRequest?.kind === 'user_input'
}

/** T3 Code lists it as a thread of its own. */
export function isListed({ archivedAt, deletedAt, lineage }: T3Thread): boolean {
  return !archivedAt && !deletedAt && lineage.relationshipToParent !== 'subagent' && !lineage.sideChat
}

/** Deleting ends the work. Archiving only puts it away. */
export function finalStateOf({ archivedAt, deletedAt }: Pick<T3Thread, 'archivedAt' | 'deletedAt'>) {
  return deletedAt ? 'stopped' : archivedAt ? 'done' : undefined
}

/** A message can join a turn in progress without stopping a running tool. */
export function steersCleanly(turns: T3Turns | undefined): boolean {
  return turns?.supportsActiveSteering === true && !turns.activeSteeringInterruptsTools
}

export function harnessOf(provider: T3Provider | undefined): string {
  return [...HARNESS_DRIVERS].find(([, drivers]) => drivers.includes(provider?.driver ?? ''))?.[0] ?? 't3code'
}

/** Nothing where T3 Code doesn't say. */
export function modesOf(provider: T3Provider | undefined): RuntimeMode[] | undefined {
  const modes = provider?.supportedRuntimeModes?.filter(isRuntimeMode)
  return modes?.length ? modes : undefined
}
