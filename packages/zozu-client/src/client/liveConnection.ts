import { messageOf } from '@varlo/protocol/messageOf'
import { refusalReason, unwrapRefusal, withAcceptsRefusals } from '@varlo/protocol/refusals'
import { RoomSocket } from '@varlo/room-host/local/RoomSocket'
import { reconnectSoon } from '@varlo/room-host/local/reconnecting'
import { type BaseConvexClient, ConvexClient, type QueryToken } from 'convex/browser'
import type { Value } from 'convex/values'
import { ZozuApiError } from '../errors'

export type WatchRequest = { key: string; fn: string; args: Record<string, unknown> }

const LIVE_QUERY = 'live:query'

/**
 * The connection itself is not signed in: the credential travels in the arguments of each watch. The client's own
 * `onUpdate` won't do: at every update it parses the arguments of all watches, and the board bridge holds ten thousand.
 */
export class LiveConnection {
  readonly #convex: BaseConvexClient
  readonly #stopReconnecting: () => void
  readonly #watchers = new Map<QueryToken, Set<() => void>>()

  constructor(clientUrl: string) {
    // Its notes on reconnecting would land in a command's output.
    this.#convex = new ConvexClient(clientUrl, { logger: false, webSocketConstructor: RoomSocket }).client
    this.#stopReconnecting = reconnectSoon(this.#convex, clientUrl)
    this.#convex.addOnTransitionHandler(({ queries }) => {
      for (const { token } of queries) for (const tell of this.#watchers.get(token) ?? []) tell()
    })
  }

  watch(request: WatchRequest, onUpdate: (result: unknown) => void, onError?: (error: ZozuApiError) => void) {
    const args = withAcceptsRefusals(request) as Record<string, Value>
    const { queryToken, unsubscribe } = this.#convex.subscribe(LIVE_QUERY, args)
    const watchers = this.#watchers.get(queryToken) ?? new Set()
    let isTold = false

    const tell = () => {
      let result: unknown
      try {
        result = unwrapRefusal(this.#convex.localQueryResult(LIVE_QUERY, args))
      } catch (cause) {
        isTold = true
        const { code, message } = refusalReason(cause) ?? { code: 'watch_failed', message: messageOf(cause) }
        return onError?.(new ZozuApiError(code, 0, message, { cause }))
      }
      if (result === undefined) return
      isTold = true
      onUpdate(result)
    }

    this.#watchers.set(queryToken, watchers.add(tell))
    // The same query may be watched already, and then no update comes to give its present result.
    setImmediate(() => !isTold && watchers.has(tell) && tell())
    return () => {
      if (!watchers.delete(tell)) return
      if (watchers.size === 0) this.#watchers.delete(queryToken)
      unsubscribe()
    }
  }

  close(): Promise<void> {
    for (const watchers of this.#watchers.values()) watchers.clear()
    this.#stopReconnecting()
    return this.#convex.close()
  }
}
