import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'

/** The sentence for the person. A room's refusal carries its own in `data`. */
export function failureReason(error: unknown): string {
  if (isRecord(error) && isRecord(error.data) && typeof error.data.message === 'string') return error.data.message
  return messageOf(error)
}
