import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { isRecord } from '../isRecord'
import { CodexAppServer } from './codexConnection'
import { controlSocket } from './codexHome'

export * from './codexConnection'
export * from './codexHome'

const QUEUE_TIMEOUT_MS = 60_000

export type CodexDeliverer = Awaited<ReturnType<typeof openCodexDeliverer>>

/** What it takes to put messages into a session of this Codex home. Opened for one delivery, then closed. */
export async function openCodexDeliverer(codexHome: string) {
  const server = await CodexAppServer.open(controlSocket(codexHome))
  return {
    activeTurn: (threadId: string) => activeTurn(server, threadId),
    steer: (threadId: string, turnId: string, text: string) => steerTurn(server, threadId, turnId, text),
    queue: (threadId: string, text: string) => queueWithCodex({ codexHome, threadId, text }),
    close: () => server.close(),
  }
}

export async function activeTurn(server: CodexAppServer, threadId: string): Promise<string | undefined> {
  // Only a connection that follows the thread may ask about it.
  await server.call('thread/resume', { threadId, excludeTurns: true })
  const query = { threadId, limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' }
  const turns = await server.call('thread/turns/list', query)
  const newest: unknown = isRecord(turns) && Array.isArray(turns.data) ? turns.data[0] : undefined
  return isRecord(newest) && newest.status === 'inProgress' && typeof newest.id === 'string' ? newest.id : undefined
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

type QueuedMessage = { codexHome: string; threadId: string; text: string; codex?: string }

export async function queueWithCodex({ codexHome, threadId, text, codex = 'codex' }: QueuedMessage): Promise<void> {
  const child = spawn(codex, ['queue', '--thread', threadId, '--message', text, '--resume'], {
    env: { ...process.env, CODEX_HOME: codexHome },
    stdio: 'ignore',
  })
  const timer = setTimeout(() => child.kill('SIGKILL'), QUEUE_TIMEOUT_MS)
  const [code, signal] = await once(child, 'exit').finally(() => clearTimeout(timer))
  if (code !== 0) throw new Error(`codex queue ended with ${code ?? signal}.`)
}

function inputOf(text: string, images: string[]) {
  return [{ type: 'text', text }, ...images.map((path) => ({ type: 'localImage', path }))]
}
