import { isRecord } from '@varlo/protocol/isRecord'

/** The sentence for the person. A room's refusal carries its own in `data`. */
export function failureReason(error: unknown): string {
  if (isRecord(error) && isRecord(error.data) && typeof error.data.message === 'string') return error.data.message
  return error instanceof Error ? error.message : String(error)
}
