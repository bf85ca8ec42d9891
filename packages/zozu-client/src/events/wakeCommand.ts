import type { Env } from '../home'
import { runShellCommand, type ShellResult } from './shellCommand'

// Beyond this the system refuses to start the command at all.
const MAX_VARIABLE_BYTES = process.platform === 'win32' ? 30_000 : 131_000
/** For events of remote servers, whose scripts are told this limit. */
export const MAX_REMOTE_JSON_BYTES = 32_768

const ID_VARIABLES = {
  messageId: 'VARLO_MESSAGE_ID',
  channelId: 'VARLO_CHANNEL_ID',
  runId: 'VARLO_RUN_ID',
  pairId: 'VARLO_PAIR_ID',
  taskId: 'VARLO_TASK_ID',
}

interface WakingEvent {
  eventId: string
  name: string
  data: Record<string, unknown>
  cursor?: string | null
}

export interface Waking {
  /** Set over the base environment, where they have a value. */
  variables?: Record<string, unknown>
  maxJsonBytes?: number
  stop?: AbortSignal
}

/** The event is always on its standard input, and in its environment as far as it fits. Never in the command's text. */
export function runWakeExec(
  command: string,
  event: WakingEvent,
  baseEnv: Env,
  waking: Waking = {},
): Promise<ShellResult> {
  const { variables = idVariables(event), maxJsonBytes = MAX_VARIABLE_BYTES, stop } = waking
  const json = JSON.stringify(event)
  const about = { VARLO_EVENT_NAME: event.name, VARLO_EVENT_ID: event.eventId, VARLO_EVENT_CURSOR: event.cursor }
  const given = Object.entries({ ...about, ...variables }).filter(([, value]) => typeof value === 'string')
  const fits = Buffer.byteLength(json) <= Math.min(maxJsonBytes, MAX_VARIABLE_BYTES)
  const env = {
    ...baseEnv,
    ...Object.fromEntries(given.map(([name, value]) => [name, String(value)])),
    VARLO_EVENT_JSON: fits ? json : undefined,
    VARLO_EVENT_JSON_OMITTED: fits ? undefined : '1',
  }
  return runShellCommand(command, env, `${json}\n`, stop)
}

export function idVariables({ data }: WakingEvent): Record<string, unknown> {
  return Object.fromEntries(Object.entries(ID_VARIABLES).map(([field, variable]) => [variable, data[field]]))
}
