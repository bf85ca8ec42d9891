import type { BaseConvexClient } from 'convex/browser'

// A hosted room that is back after a fault has all its clients to take in at once.
const TRY_EVERY_MS = { 'http:': 1000, 'https:': 5000 }

/**
 * Has a client try at a steady pace. By itself it pauses ever longer, up to 24 seconds, in which its agents stay cut off
 * from a room that has long been back. Call what it gives before the client is closed.
 */
export function reconnectSoon(client: BaseConvexClient, address: string): () => void {
  const everyMs = TRY_EVERY_MS[address.startsWith('https:') ? 'https:' : 'http:']
  let tries: NodeJS.Timeout | undefined
  const stopTrying = () => {
    clearInterval(tries)
    tries = undefined
  }
  const stopListening = client.subscribeToConnectionState(({ isWebSocketConnected }) => {
    if (isWebSocketConnected) stopTrying()
    else tries ??= setInterval(() => tryNow(client), everyMs).unref()
  })
  return () => {
    stopListening()
    stopTrying()
  }
}

/** The library does this for a browser that is online again, and offers it to nobody else. It's harmless at any time. */
function tryNow(client: BaseConvexClient): void {
  const sockets: unknown = Reflect.get(client, 'webSocketManager')
  if (typeof sockets !== 'object' || sockets === null) return
  const tryToReconnect: unknown = Reflect.get(sockets, 'tryReconnectImmediately')
  if (typeof tryToReconnect === 'function') tryToReconnect.call(sockets)
}
