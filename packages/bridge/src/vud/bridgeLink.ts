import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import { isForeignSocket } from '../local/localClient'
import { readLines, writeLine } from './linkLines'

export const RECONNECT_MS = 5000
export const EXIT_REPORT_WAIT_MS = 2000

type Listeners = { hello(): object; onMessage(message: Record<string, unknown>): void; onDrain(): void; onLost(): void }

/** The host's end of its link to the bridge. */
export class BridgeLink {
  private socket: Socket | undefined
  private connecting: Promise<boolean> | undefined
  private retry: NodeJS.Timeout | undefined
  private isPersistent = false

  constructor(
    private readonly socketPath: string,
    private readonly listeners: Listeners,
  ) {}

  connect(): Promise<boolean> {
    this.connecting = this.open().then(
      () => true,
      () => this.tryLater(),
    )
    return this.connecting
  }

  /** Connects whenever a bridge is there, until `finish`. */
  keepConnected(): void {
    this.isPersistent = true
    void this.connect()
  }

  /** False when the bridge is behind with its reading. `onDrain` or `onLost` follows. */
  send(message: object): boolean {
    return !this.socket || writeLine(this.socket, message)
  }

  /** A bridge that doesn't read can't keep the tab open for long. */
  async finish(lastMessage: object): Promise<void> {
    this.isPersistent = false
    clearTimeout(this.retry)
    const tell = async () => {
      await this.connecting
      this.send(lastMessage)
      if (this.socket) await once(this.socket.end(), 'finish')
    }
    await waitAtMost(tell(), EXIT_REPORT_WAIT_MS)
    this.socket?.destroy()
  }

  private async open(): Promise<void> {
    // Whoever holds that socket could read this tab, and type into it.
    if (isForeignSocket(this.socketPath)) throw new Error(`${this.socketPath} belongs to another user.`)
    const socket = connect(this.socketPath).on('error', () => {})
    await once(socket, 'connect')
    this.socket = socket
    socket.on('drain', this.listeners.onDrain).on('close', () => {
      this.socket = undefined
      this.listeners.onLost()
      this.tryLater()
    })
    this.send(this.listeners.hello())
    readLines(socket, this.listeners.onMessage)
  }

  private tryLater(): false {
    if (this.isPersistent) this.retry = setTimeout(() => this.connect(), RECONNECT_MS)
    return false
  }
}
