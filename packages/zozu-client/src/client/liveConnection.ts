import { acceptingRefusals, refusalReason } from '@varlo/protocol/refusals'
import { ConvexClient } from 'convex/browser'
import { makeFunctionReference } from 'convex/server'
import { ZozuApiError } from '../errors'

export type WatchRequest = { key: string; fn: string; args: Record<string, unknown> }

const LIVE_QUERY = makeFunctionReference<'query', WatchRequest, unknown>('live:query')

/** The connection itself is not signed in: the credential travels in the arguments of each watch. */
export class LiveConnection {
  readonly #convex: ConvexClient

  constructor(clientUrl: string) {
    // Its notes on reconnecting would land in a command's output.
    this.#convex = new ConvexClient(clientUrl, { logger: false })
  }

  watch(request: WatchRequest, onUpdate: (result: unknown) => void, onError?: (error: ZozuApiError) => void) {
    return acceptingRefusals(this.#convex).onUpdate(LIVE_QUERY, request, onUpdate, (cause) => {
      const { code, message } = refusalReason(cause) ?? { code: 'watch_failed', message: cause.message }
      onError?.(new ZozuApiError(code, 0, message, { cause }))
    })
  }

  close(): Promise<void> {
    return this.#convex.close()
  }
}
