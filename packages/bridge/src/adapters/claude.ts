import { isRecord } from '@varlo/protocol/isRecord'
import { isCommand } from './commandLine'
import type { Adapter, RunUpdate } from './types'

/** Claude Code can't be watched from outside: its hooks say what it is doing. */
export const ClaudeCodeAdapter: Adapter = {
  name: 'claude',
  executable: 'claude',
  matches: (command) => isCommand(command, 'claude'),
}

export function hookUpdate(event: string, payload: Record<string, unknown>): RunUpdate | undefined {
  switch (event) {
    case 'UserPromptSubmit':
    case 'PreToolUse':
    case 'PostToolUse':
    case 'PostToolUseFailure':
      return { state: 'working' }
    case 'Stop':
      return { state: 'done' }
    case 'StopFailure':
      return { state: 'failed' }
    case 'PermissionRequest': {
      const text = textOf(payload.message) ?? `Allow ${textOf(payload.tool_name) ?? 'this action'}?`
      const action = isRecord(payload.tool_input) ? textOf(payload.tool_input.command) : undefined
      return { state: 'waiting', prompt: { kind: 'approval', text, action } }
    }
    case 'Notification': {
      if (payload.notification_type !== 'idle_prompt') return undefined
      const text = textOf(payload.message) ?? 'Claude Code needs its driver.'
      return { state: 'waiting', prompt: { kind: 'question', text } }
    }
    default:
      return undefined
  }
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined
}
