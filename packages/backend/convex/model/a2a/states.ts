import type { LastRunState } from '@varlo/protocol'

const LAST_STATES: Record<string, LastRunState> = {
  TASK_STATE_COMPLETED: 'done',
  TASK_STATE_CANCELED: 'stopped',
  TASK_STATE_FAILED: 'failed',
  TASK_STATE_REJECTED: 'failed',
}

/** How the run ends, for a state in which the agent's task is over. */
export function lastStateOf(externalState = ''): LastRunState | undefined {
  return LAST_STATES[externalState]
}

export function isAsking(externalState: string): boolean {
  return externalState === 'TASK_STATE_INPUT_REQUIRED' || externalState === 'TASK_STATE_AUTH_REQUIRED'
}
