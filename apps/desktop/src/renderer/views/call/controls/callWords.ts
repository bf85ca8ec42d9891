import type { KrispState } from '../../../lib/call/media/noiseFilter'
import { LIMIT_LABEL, type QualityLimit } from '../../../lib/call/media/quality'
import { nameList } from '../../../lib/chat/nameList'
import type { Conversation, LiveCall } from '../../../lib/room/records'

const KRISP_OFF_LINES: Record<string, string> = {
  'Music voice quality': 'Krisp is off in Music mode.',
  'not LiveKit Cloud': 'Krisp requires LiveKit Cloud. Using browser noise suppression.',
  'not in a call': 'Krisp turns on during calls.',
  'synthetic media': 'Krisp is unavailable with synthetic media.',
}

export function noteTakersLine({ participants }: LiveCall): string | undefined {
  const names = participants.filter(({ takesNotes }) => takesNotes).map(({ name }) => name)
  return names.length > 0 ? `${names.join(' and ')} ${names.length === 1 ? 'is' : 'are'} taking notes` : undefined
}

/** Why some choices are disabled; nothing when none is. */
export function aboveLimit(labels: string[], limit: QualityLimit): string | undefined {
  if (labels.length === 0) return undefined
  const verb = labels.length === 1 ? 'exceeds' : 'exceed'
  return `${nameList(labels)} ${verb} the team limit (${LIMIT_LABEL[limit]}). An admin can change it in Settings, Calls.`
}

export function voiceWhere({ kind, name }: Conversation): string {
  return kind === 'direct' ? 'this conversation' : `#${name}`
}

export function krispLine({ state, why }: KrispState): string {
  if (state === 'on') return 'Krisp noise cancellation on.'
  if (state === 'starting') return 'Starting Krisp noise cancellation…'
  return KRISP_OFF_LINES[why] ?? 'Krisp unavailable. Using browser noise suppression.'
}
