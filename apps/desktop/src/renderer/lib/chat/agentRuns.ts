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
