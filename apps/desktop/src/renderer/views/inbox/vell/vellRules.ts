import type { Message, Reading, WholeRun } from '../../../lib/room/records'
import { failText } from '../../../lib/states'

/** The runs that a message names as work started. Those that carry the conversation itself are none. */
export function workRuns({ mentionedRuns, a2aRuns, a2a }: Message): Message['mentionedRuns'] {
  return mentionedRuns.filter((runId) => runId !== a2a?.runId && !a2aRuns?.includes(runId))
}

/** The member's last message, unless something has answered it. */
export function unanswered(messages: readonly Message[], me: string): Message | undefined {
  const last = messages.findLast(
    (message) => !message.deletedAt && !message.system && (isBy(message, me) || saysSomething(message)),
  )
  return last && isBy(last, me) ? last : undefined
}

/** A warning of the room about the run whose trouble the status line under `waiting` tells already. */
export function repeatsStatus({ system, postedAt }: Message, waiting: Message | undefined): boolean {
  if (system?.kind !== 'run' || system.tone !== 'warn' || !waiting) return false
  return postedAt >= waiting.postedAt && waiting.a2aRuns?.[0] === system.runId
}

/** The member's words that the message at `position` is the first reply to. */
export function lastOwnBefore(messages: readonly Message[], position: number, me: string): string | undefined {
  const last = messages
    .slice(0, position)
    .findLast(
      (message) => !message.system && (!isBy(message, me) || (!message.deletedAt && message.body.trim() !== '')),
    )
  return last && isBy(last, me) ? last.body.trim() : undefined
}

/** The message to mark the conversation read up to: none unless every unread message is among those shown. */
export function readableUpTo(
  messages: readonly Message[],
  { readSeq, unread }: Pick<Reading, 'readSeq' | 'unread'>,
): Message | undefined {
  const fresh = messages.filter(({ seq = 0 }) => seq > readSeq)
  if (unread > fresh.filter(({ deletedAt }) => !deletedAt).length) return undefined
  return fresh.findLast(({ system }) => !system)
}

/** What went wrong with a message that went over A2A, if anything did. */
export function a2aTrouble(
  name: string,
  { a2a, state, failReason }: Pick<WholeRun, 'a2a' | 'state' | 'failReason'>,
  endpoint: { status: string; error?: string } | undefined,
): string | undefined {
  if (!a2a) return undefined
  const { status, error } = a2a.messages.at(-1) ?? {}
  const reason = failText(failReason)
  if (status === 'failed')
    return error ? `${name} didn't take this message: ${error}` : `${name} didn't take this message.`
  if (status === 'unconfirmed') return `This may not have reached ${name}. It wasn't sent again.`
  if (state === 'failed')
    return reason ? `${name} couldn't finish: ${reason}` : `${name} reported that the task failed.`
  if (state === 'unknown' && reason) return reason
  const isStuck = (status === 'pending' || status === 'sending') && endpoint?.status === 'failed'
  return isStuck ? `Couldn't reach ${name}. ${endpoint.error || "Couldn't read agent card."}` : undefined
}

export function isBy({ author }: Message, memberId: string): boolean {
  return author?.memberId === memberId
}

function saysSomething(message: Message): boolean {
  return message.body.trim() !== '' || message.attachments.length > 0 || workRuns(message).length > 0
}
