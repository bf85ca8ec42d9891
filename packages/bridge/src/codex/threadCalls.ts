import type { RunMessageHow } from '@varlo/protocol'
import { isRecord } from '@varlo/protocol/isRecord'
import {
  activeTurn,
  type CodexAppServer,
  didNothing,
  readThread,
  startTurn,
  steerTurn,
} from '@varlo/protocol/node/codexAppServer'

export type Message = { text: string; images?: string[] }
/** `isAnswered` is false when the call went out and no answer came: Codex may have taken it. */
export type Put = { how: RunMessageHow; isAnswered: boolean }

/** A conversation of the person's: neither a sub-agent's nor a throwaway one. */
export function isOwnThread(thread: Record<string, unknown>): boolean {
  return !thread.parentThreadId && !thread.ephemeral
}

export async function findThread(server: CodexAppServer): Promise<string | undefined> {
  const loaded = await server.call('thread/loaded/list', {})
  const ids = isRecord(loaded) && Array.isArray(loaded.data) ? loaded.data.map(String) : []
  let newest: { id: string; createdAt: number } | undefined
  for (const id of ids) {
    const thread = await readThread(server, id).catch(() => undefined)
    const createdAt = Number(thread?.createdAt) || 0
    if (thread && isOwnThread(thread) && (!newest || createdAt > newest.createdAt)) newest = { id, createdAt }
  }
  return newest?.id
}

/** The status comes first: Codex lists no turns for a thread before its first message. */
export async function runningTurn(server: CodexAppServer, threadId: string): Promise<string | undefined> {
  const { status } = await readThread(server, threadId)
  return isRecord(status) && status.type === 'active' ? activeTurn(server, threadId) : undefined
}

/** Nothing when Codex certainly took nothing. Only such a call is followed by another. */
export async function putMessage(
  server: CodexAppServer,
  threadId: string,
  turnId: string | undefined,
  { text, images }: Message,
): Promise<Put | undefined> {
  const steer = (turn: string) => attempt('mid_task', steerTurn(server, threadId, turn, text, images))
  const put =
    (turnId && (await steer(turnId))) || (await attempt('next_turn', startTurn(server, threadId, text, images)))
  if (put) return put
  const newTurnId = await runningTurn(server, threadId).catch(() => undefined)
  return newTurnId && newTurnId !== turnId ? steer(newTurnId) : undefined
}

export async function isInThread(server: CodexAppServer, threadId: string, text: string): Promise<boolean> {
  const turns = await server.call('thread/turns/list', { threadId, limit: 3, sortDirection: 'desc', itemsView: 'full' })
  return recordsOf(isRecord(turns) && turns.data)
    .flatMap((turn) => recordsOf(turn.items))
    .flatMap((item) => (item.type === 'userMessage' ? recordsOf(item.content) : []))
    .some((part) => part.type === 'text' && part.text === text)
}

export function recordsOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}

function attempt(how: RunMessageHow, call: Promise<void>): Promise<Put | undefined> {
  return call.then(
    () => ({ how, isAnswered: true }),
    (error) => (didNothing(error) ? undefined : { how, isAnswered: false }),
  )
}
