import { api } from '@varlo/backend/api'
import type { TestHost } from '@varlo/room-host/testing'
import { ConvexClient } from 'convex/browser'
import type { FunctionArgs, FunctionReturnType } from 'convex/server'
import { onTestFinished } from 'vitest'
import { isWorthMovingOn } from '../apps/desktop/src/renderer/views/terminal/screen/followOutput'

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

/** Reads as a window does, until the terminal has ended. */
export function follow(
  client: ConvexClient,
  terminalId: TerminalId,
  onChunk: (chunk: Chunk) => unknown,
): Promise<void> {
  return new Promise((resolve) => {
    let readSeq = 0
    function watch() {
      const stop = client.onUpdate(api.terminals.output, { terminalId, afterSeq: readSeq }, (page) => {
        const fresh = page.chunks.filter(({ seq }) => seq > readSeq)
        for (const chunk of fresh) onChunk(chunk)
        readSeq = fresh.at(-1)?.seq ?? readSeq
        const isAtEnd = page.status === 'ended' && !page.more
        if (!isAtEnd && !isWorthMovingOn(page.chunks)) return
        stop()
        if (isAtEnd) resolve()
        else watch()
      })
    }
    watch()
  })
}
