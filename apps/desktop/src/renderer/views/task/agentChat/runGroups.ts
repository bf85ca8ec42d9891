import type { A2aRunRecord, GivenRun, WholeRun } from '../../../lib/room/records'

/** A run that went to an outside agent, by whichever way. */
export type AgentRun = WholeRun & { a2a: A2aRunRecord }

export type RunGroup = { kind: 'card'; run: WholeRun } | { kind: 'chat'; runs: AgentRun[] }

/** The runs of one conversation with an agent are one chat, in the place of the first. */
export function groupRuns(runs: readonly WholeRun[]): RunGroup[] {
  const groups: RunGroup[] = []
  const chats = new Map<string, AgentRun[]>()
  for (const listed of runs) {
    const run = listed.a2a ? { ...listed, a2a: listed.a2a } : listed.given && givenAsA2A(listed, listed.given)
    if (!run) {
      groups.push({ kind: 'card', run: listed })
      continue
    }
    // Each gateway picks its own ids, so two of them may pick the same.
    const { agent, conversationId } = run.a2a
    const key = conversationId ? `${agent.agentId}:${conversationId}` : `run:${run.runId}`
    const chat = chats.get(key) ?? []
    if (chat.length === 0) groups.push({ kind: 'chat', runs: chat })
    chat.push(run)
    chats.set(key, chat)
  }
  for (const chat of chats.values()) chat.sort((one, other) => one.startedAt - other.startedAt)
  return groups
}

export function givenAsA2A(run: WholeRun, { agent, delivery, lastMessage, messages }: GivenRun): AgentRun {
  const sendingAt = delivery?.status === 'sending' ? messages.length - 1 : -1
  const a2a: A2aRunRecord = {
    ...{ agent, canCancel: 'supported', following: false, delivery: 'sent', artifacts: [] },
    lastMessage: lastMessage?.text,
    statusAt: lastMessage?.at,
    replies: run.canReply ? 'task' : 'none',
    messages: messages.map(({ text, at, from }, index) => ({
      ...{ text, at, by: from },
      kind: index === 0 ? 'prompt' : 'reply',
      status: index === sendingAt ? 'sending' : 'sent',
    })),
  }
  return { ...run, a2a }
}
