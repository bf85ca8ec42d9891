import type { Id } from '@varlo/backend/dataModel'

/** What the room adds to the messages of an exchange with an agent that it reaches over A2A. */
export interface AgentMessageFields {
  a2a?: { runId: Id<'runs'>; proposal?: Proposal }
  a2aRuns?: Id<'runs'>[]
}

/** And what it adds to the run of that exchange. */
export interface AgentRunFields {
  canReply?: boolean
  a2a?: { artifacts: Artifact[] }
}

export interface Artifact {
  artifactId: string
  name?: string
  text?: string
  urls: string[]
  truncated: boolean
}

/** An agent's wish to go on in a thread of its own. Unanswered, it counts as accepted at `expiresAt`. */
export interface Proposal {
  status: 'pending' | 'accepted' | 'declined' | 'canceled'
  expiresAt: number
  canDecide: boolean
  title?: string
  decidedBy?: { name: string }
  triggerMessageId: Id<'messages'>
  reason?: string
}

/** A run's state shows under its newest message alone, so that an answer can't land on an earlier question. */
export function latestOfRuns<MessageId>(
  messages: readonly { messageId: MessageId; a2a?: { runId: string } }[],
): Set<MessageId> {
  const latest = new Map(messages.flatMap(({ messageId, a2a }) => (a2a ? [[a2a.runId, messageId] as const] : [])))
  return new Set(latest.values())
}

/** The two or three answers that a question names plainly: "Which build: staging or production?" */
export function questionChoices(text: string): string[] {
  const question = text.trim()
  if (!question.endsWith('?') || /[\r\n]/.test(question)) return []
  const choices = question
    .slice(question.lastIndexOf(':') + 1, -1)
    .replace(/\s+/g, ' ')
    .split(/,? or |, /i)
    .map((choice) => choice.trim())
    .filter(Boolean)
  const fit = choices.every(({ length }) => length >= 2 && length <= 48)
  return fit && (choices.length === 2 || choices.length === 3) ? choices : []
}
