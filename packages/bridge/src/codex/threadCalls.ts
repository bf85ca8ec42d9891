import { recordsOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import {
  activeTurn,
  type CodexAppServer,
  didNothing,
  readThread,
  saysToAgent,
  startTurn,
  steerTurn,
  whenRead,
} from '@varlo/protocol/node/codexAppServer'

export type Message = { text: string; images?: string[] }
/** `isAnswered` is false when the call went out and no answer came: Codex may have taken it. */
type Put = { isAnswered: boolean }
/** Into a running turn, which may end before the model was given the text. */
export type Steered = Put & { turnId: string; isRead: Promise<boolean | undefined> }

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
): Promise<Put | Steered | undefined> {
  const steer = async (turn: string) => {
    const isRead = whenRead(server, threadId, text)
    const put = await attempt(steerTurn(server, threadId, turn, text, images))
    return put && { ...put, turnId: turn, isRead }
  }
  const put = (turnId && (await steer(turnId))) || (await attempt(startTurn(server, threadId, text, images)))
  if (put) return put
  const newTurnId = await runningTurn(server, threadId).catch(() => undefined)
  return newTurnId && newTurnId !== turnId ? steer(newTurnId) : undefined
}

/** Whether the model was given a steered text. Nothing while its turn still runs without it. */
export async function wasRead(server: CodexAppServer, threadId: string, turnId: string, text: string) {
  const isOver = (await runningTurn(server, threadId)) !== turnId
  return (await isInThread(server, threadId, text)) || (isOver ? false : undefined)
}

export async function isInThread(server: CodexAppServer, threadId: string, text: string): Promise<boolean> {
  const turns = await server.call('thread/turns/list', { threadId, limit: 3, sortDirection: 'desc', itemsView: 'full' })
  return recordsOf(isRecord(turns) && turns.data)
    .flatMap((turn) => recordsOf(turn.items))
    .some((item) => saysToAgent(item, text))
}

function attempt(call: Promise<void>): Promise<Put | undefined> {
  return call.then(
    () => ({ isAnswered: true }),
    (error) => (didNothing(error) ? undefined : { isAnswered: false }),
  )
}
