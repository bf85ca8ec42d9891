import { WebSocket } from 'ws'
import { RoomAgent } from './connections'

const agent = new RoomAgent()
// A program waits for it before it ends, also where the network has fallen silent. Its types don't know it.
const CLOSING = { closeTimeout: 2000 }

class Socket extends WebSocket {
  constructor(address: string) {
    super(address, { ...CLOSING, agent: address.startsWith('ws:') ? agent : undefined })
  }
}

/** What a `ConvexClient` outside the window takes as its `webSocketConstructor`. */
export const RoomSocket = Socket as unknown as typeof globalThis.WebSocket
