import { isRecord } from '../isRecord'
import { CodexAppServer, CodexCallError } from './codexConnection'
import { controlSocket } from './codexHome'

export * from './codexConnection'
export * from './codexHome'

/** What it takes to put messages into a session of this Codex home. Opened for one delivery, then closed. */
export async function openCodexDeliverer(codexHome: string) {
  const server = await CodexAppServer.open(controlSocket(codexHome))
  return {
    activeTurn: (threadId: string) => activeTurn(server, threadId),
    /** Whether the model was given it. Takes as long as that isn't known. */
    async steer(threadId: string, turnId: string, text: string) {
      const isRead = whenRead(server, threadId, text)
      await steerTurn(server, threadId, turnId, text)
      return isRead
    },
    start: (threadId: string, text: string) => startTurn(server, threadId, text),
    isLoaded: (threadId: string) => isLoaded(server, threadId),
    close: () => server.close(),
  }
}

export async function readThread(server: CodexAppServer, threadId: string): Promise<Record<string, unknown>> {
  const answer = await server.call('thread/read', { threadId })
  if (isRecord(answer) && isRecord(answer.thread)) return answer.thread
  throw new CodexCallError(`Codex's app server has no thread ${threadId}.`, 'refused')
}

/** Codex unloads a thread a minute after its last screen has gone. Ask this first: following a thread loads it again. */
async function isLoaded(server: CodexAppServer, threadId: string): Promise<boolean> {
  const { status } = await readThread(server, threadId)
  return !isRecord(status) || status.type !== 'notLoaded'
}

export async function activeTurn(server: CodexAppServer, threadId: string): Promise<string | undefined> {
  // Only a connection that follows the thread may ask about it.
  await server.call('thread/resume', { threadId, excludeTurns: true })
  const query = { threadId, limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' }
  const turns = await server.call('thread/turns/list', query)
  const newest: unknown = isRecord(turns) && Array.isArray(turns.data) ? turns.data[0] : undefined
  return isRecord(newest) && newest.status === 'inProgress' && typeof newest.id === 'string' ? newest.id : undefined
}

/**
 * Codex takes a steered text at once, but drops it when the turn is cut short before the model was given it. Ask this
 * before the call, whose answer may come later than the notice. Nothing when the connection is lost on the way.
 */
export function whenRead(server: CodexAppServer, threadId: string, text: string): Promise<boolean | undefined> {
  return server.awaitNotice(({ method, params: { threadId: where, item, turn } }) => {
    if (where !== threadId) return undefined
    if (method === 'item/started' && saysToAgent(item, text)) return true
    return method === 'turn/completed' ? isRecord(turn) && turn.status === 'completed' : undefined
  })
}

/** Whether this item of a thread is a message with exactly this text. */
export function saysToAgent(item: unknown, text: string): boolean {
  if (!isRecord(item) || item.type !== 'userMessage' || !Array.isArray(item.content)) return false
  return item.content.some((part) => isRecord(part) && part.type === 'text' && part.text === text)
}

/** Codex takes this only while `turnId` is the thread's running turn. */
export async function steerTurn(
  server: CodexAppServer,
  threadId: string,
  turnId: string,
  text: string,
  images: string[] = [],
): Promise<void> {
  await server.call('turn/steer', { threadId, input: inputOf(text, images), expectedTurnId: turnId })
}

export async function startTurn(server: CodexAppServer, threadId: string, text: string, images: string[] = []) {
  await server.call('turn/start', { threadId, input: inputOf(text, images) })
}

function inputOf(text: string, images: string[]) {
  return [{ type: 'text', text }, ...images.map((path) => ({ type: 'localImage', path }))]
}
