import { WebSocket } from 'ws'
import { RoomAgent } from './connections'

const agent = new RoomAgent()

class Socket extends WebSocket {
  constructor(address: string) {
    super(address, address.startsWith('ws:') ? { agent } : {})
  }
}

/** What a `ConvexClient` outside the window takes as its `webSocketConstructor`. */
export const RoomSocket = Socket as unknown as typeof globalThis.WebSocket
