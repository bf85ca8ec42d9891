import { createHash } from 'node:crypto'
import {
  alertFacts,
  type EventFacts,
  type EventOccurrence,
  PAIR_EVENT,
  runChangeFacts,
  toOccurrence,
} from '@varlo/protocol/mcp/events'
import { type Infer, v } from 'convex/values'
import { formatCursor } from './cursors'

const vRecord = v.record(v.string(), v.any())

const vAlert = v.object({
  seq: v.number(),
  author: v.optional(vRecord),
  reason: v.string(),
  preview: v.string(),
  at: v.number(),
})
const vMessageAlert = vAlert.extend({
  messageId: v.string(),
  channelId: v.string(),
  channel: vRecord,
  asRun: v.optional(vRecord),
  replyTo: v.optional(v.string()),
})
const vWorkAlert = vAlert.extend({
  runId: v.string(),
  taskId: v.optional(v.string()),
  title: v.optional(v.string()),
})
const vRunChange = v.object({ runId: v.string(), state: v.string(), stateChangedAt: v.number() })
const vPairMessage = v.object({
  messageId: v.string(),
  seq: v.number(),
  number: v.optional(v.number()),
  body: v.string(),
  at: v.number(),
  from: vRecord,
  attachments: v.optional(v.array(v.any())),
})

export const vMessageAlerts = v.array(vMessageAlert)
export const vAlerts = v.array(v.union(vMessageAlert, vWorkAlert))
export const vRunChangesPage = v.object({ changes: v.array(vRunChange), cursor: v.number(), more: v.boolean() })
export const vPairMessagesPage = v.object({ messages: v.array(vPairMessage), seq: v.number() })

export type AddressedAlert = Infer<typeof vMessageAlert>
export type Alert = AddressedAlert | Infer<typeof vWorkAlert>

export function occurrenceOf(facts: EventFacts): EventOccurrence {
  const digest = (seed: string) => createHash('sha256').update(seed).digest().subarray(0, 16).toString('base64url')
  return toOccurrence(facts, formatCursor(facts.name, facts.position), digest)
}

/** Work that an agent was given lies in no channel. */
export function isAlertIn(alert: Alert, channelId: string | undefined): boolean {
  return channelId === undefined || ('channelId' in alert && alert.channelId === channelId)
}

export function alertToOccurrence(alert: Alert): EventOccurrence {
  return occurrenceOf(alertFacts(alert))
}

export function runChangeToOccurrence(change: Infer<typeof vRunChange>): EventOccurrence {
  return occurrenceOf(runChangeFacts(change))
}

export function pairMessageToOccurrence(pairId: string, message: Infer<typeof vPairMessage>): EventOccurrence {
  const { messageId, seq, body, at, from, attachments } = message
  const data = { pairId, messageId, seq, body, at, from, attachments: attachments?.length ? attachments : undefined }
  return occurrenceOf({ name: PAIR_EVENT, identity: [pairId, messageId, seq], at, data, position: seq })
}

export function bySeq<Numbered extends { seq: number }>(items: Numbered[]): Numbered[] {
  return items.toSorted((a, b) => a.seq - b.seq)
}
