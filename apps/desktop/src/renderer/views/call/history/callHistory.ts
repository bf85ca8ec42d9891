import type { CallRecord, MessageId } from '../../../lib/room/records'
import { MINUTE } from '../../../lib/words/format'

/** `whole` is a start and its end with nothing between them. */
export type CallEventKind = 'started' | 'ended' | 'whole'

export function minutes(ms: number): string {
  const count = Math.round(ms / MINUTE)
  if (count < 1) return 'under a minute'
  return count < 60 ? `${count} min` : `${Math.floor(count / 60)} h ${count % 60} min`
}

/** `more` are the further quiet calls that a whole one stands for. */
export function eventWords(
  call: CallRecord,
  kind: CallEventKind,
  more: CallRecord[],
): { who?: string; did: string; aside?: string } {
  const lasted = ({ startedAt, endedAt = startedAt }: CallRecord) => minutes(endedAt - startedAt)
  const withWhom = (members: { name: string }[]) =>
    members.length > 0 ? `with ${members.map(({ name }) => name).join(', ')}` : undefined
  const { startedBy, everyone } = call
  if (kind === 'started') return { who: startedBy.name, did: 'started a call' }
  if (kind === 'ended') return { did: `Call ended after ${lasted(call)}`, aside: withWhom(everyone) }
  if (more.length === 0) {
    const others = everyone.filter(({ memberId }) => memberId !== startedBy.memberId)
    return { who: startedBy.name, did: `started a call lasting ${lasted(call)}`, aside: withWhom(others) }
  }
  const calls = [call, ...more]
  const durations = calls.map(lasted)
  return {
    who: [...new Set(calls.map((each) => each.startedBy.name))].join(', '),
    did: `started ${calls.length} calls`,
    aside: `lasting ${new Set(durations).size === 1 ? `${durations[0]} each` : durations.join(', ')}`,
  }
}

export function hasActions({ proposals, hasTranscript }: CallRecord): boolean {
  return proposals.length > 0 || hasTranscript
}

/** Proposed tasks stay within reach when the notes aren't among the loaded messages. */
export function callActionsPlace(call: CallRecord, shownIds: ReadonlySet<MessageId>): 'notes' | 'end' | 'none' {
  if (call.notesMessageId && shownIds.has(call.notesMessageId)) return 'notes'
  return hasActions(call) ? 'end' : 'none'
}
