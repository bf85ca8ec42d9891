import { type BridgeMessage, neededRoomFeature, VUD_FEATURE } from '@varlo/protocol'

export type Audience = { isSharing: boolean; features: ReadonlySet<string> }

/** What becomes of a message when its turn comes: nothing that the room would refuse, or may no longer see. */
export function asSent(message: BridgeMessage, { isSharing, features }: Audience): BridgeMessage | undefined {
  const needed = neededRoomFeature(message.type)
  if (needed && needed !== VUD_FEATURE && !features.has(needed)) return undefined
  if (message.type === 'run_state_changed' && message.prompt?.questions && !features.has('thread_questions')) {
    const { questions: _questions, promptId: _promptId, ...prompt } = message.prompt
    return { ...message, prompt }
  }
  return isSharing ? message : withoutContent(message)
}

function withoutContent(message: BridgeMessage): BridgeMessage | undefined {
  const error = 'sharing_stopped'
  switch (message.type) {
    case 'terminal_output':
    case 'thread_items':
      return undefined
    case 'thread_history_page':
      return message.items.length === 0 ? message : { ...message, items: [], older: false, error }
    case 'thread_diff': {
      const { diff, cut: _cut, ...request } = message
      return diff === undefined ? message : { ...request, error }
    }
    default:
      return message
  }
}
