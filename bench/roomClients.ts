import { api } from '@varlo/backend/api'
import type { TestHost } from '@varlo/room-host/testing'
import { ConvexClient } from 'convex/browser'
import type { FunctionArgs, FunctionReturnType } from 'convex/server'
import { onTestFinished } from 'vitest'

type TerminalId = FunctionArgs<typeof api.terminals.output>['terminalId']
export type Chunk = FunctionReturnType<typeof api.terminals.output>['chunks'][number]

export async function clientOf(
  { host }: { host: TestHost },
  { name, email }: { name: string; email: string },
): Promise<ConvexClient> {
  const client = new ConvexClient(host.url)
  client.setAuth(() => host.signIn(name, email))
  onTestFinished(() => client.close())
  return client
}

/** Reads as a window does, until the terminal has ended: a page after the last chunk, then the next. */
export async function follow(
  client: ConvexClient,
  terminalId: TerminalId,
  onChunk: (chunk: Chunk) => unknown,
): Promise<void> {
  for (let afterSeq = 0; ; ) {
    const { chunks } = await new Promise<{ chunks: Chunk[] }>((resolve) => {
      const stop = client.onUpdate(api.terminals.output, { terminalId, afterSeq }, (page) => {
        if (page.chunks.length === 0 && page.status !== 'ended') return
        stop()
        resolve(page)
      })
    })
    if (chunks.length === 0) return
    for (const chunk of chunks) onChunk(chunk)
    afterSeq = chunks.at(-1)?.seq ?? afterSeq
  }
}
