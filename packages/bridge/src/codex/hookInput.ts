// Codex waits for its hook at every tool call, so this imports next to nothing.
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'

export const RELAY_PREFIX = 'varlo-bridge-request:'
const RELAY_LIKE = new RegExp(`${RELAY_PREFIX}[\\w.-]+`, 'g')
const INPUT_LENGTH_MAX = 262_144
const TOOL_INPUT_LENGTH_MAX = 65_536

/** Cuts a hook's input down until it fits the local socket. Of a tool's output the bridge only wants the relay lines. */
export function codexHookInput(input: string): Record<string, unknown> {
  const payload = parseJson(input)
  if (!isRecord(payload)) return {}
  if (payload.tool_response !== undefined && input.length > INPUT_LENGTH_MAX) {
    payload.tool_response = JSON.stringify(payload.tool_response).match(RELAY_LIKE)?.join('\n') ?? ''
  }
  if (isRecord(payload.tool_input) && JSON.stringify(payload.tool_input).length > TOOL_INPUT_LENGTH_MAX) {
    payload.tool_input = {}
    payload.isInputDropped = true
  }
  return payload
}
