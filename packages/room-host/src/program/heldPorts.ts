import type { ChildProcess, SendHandle } from 'node:child_process'
import type { AddressInfo, Server } from 'node:net'
import type { PortMessage, PortName } from './hostMessages'

/**
 * The supervisor's hold on the sockets that its hosts listen on. Between two hosts no other program can take their
 * ports, and whoever connects then is answered by the next one.
 */
export class HeldPorts {
  private readonly held = new Map<PortName, { port: number; socket: SendHandle; since: number }>()

  get names(): PortName[] {
    return [...this.held.keys()]
  }

  hold({ name, port, heldForMs }: PortMessage, socket: SendHandle): void {
    this.held.set(name, { port, socket, since: performance.now() - heldForMs })
  }

  handTo(host: ChildProcess): void {
    for (const [name, { port, socket, since }] of this.held) {
      const heldForMs = performance.now() - since
      host.send({ type: 'port', name, port, heldForMs } satisfies PortMessage, socket, () => {})
    }
  }

  /** Before the last host ends, or the next room would find them taken. */
  release(): void {
    for (const { socket } of this.held.values()) if (socket && 'close' in socket) socket.close()
    this.held.clear()
  }
}

/** A host's own ports: the sockets of an earlier host, and for how long no other program can have had a port. */
export class OwnPorts {
  private readonly sockets = new Map<PortName, object>()
  private readonly heldSince = new Map<number, number>()

  /** Takes those that the supervisor still holds. */
  static take(names: PortName[]): Promise<OwnPorts> {
    const ports = new OwnPorts()
    if (names.length === 0) return Promise.resolve(ports)
    return new Promise((resolve) => {
      process.on('message', function take({ name, port, heldForMs }: PortMessage, socket) {
        ports.sockets.set(name, socket as object)
        ports.heldSince.set(port, performance.now() - heldForMs)
        if (ports.sockets.size < names.length) return
        process.off('message', take)
        resolve(ports)
      })
    })
  }

  socketOf(name: PortName): object | undefined {
    return this.sockets.get(name)
  }

  /** Has the supervisor hold what this server has only now begun to listen on. */
  leave(name: PortName, server: Server): void {
    const { port } = server.address() as AddressInfo
    this.heldSince.set(port, performance.now())
    // As a `Server` the supervisor would accept connections itself, and has nobody to answer them.
    const socket: SendHandle | undefined = Reflect.get(server, '_handle')
    // Node.js keeps it to itself. Without it the next host listens anew, on a port that was free for a moment.
    if (!socket) return
    process.send?.({ type: 'port', name, port, heldForMs: 0 } satisfies PortMessage, socket)
  }

  heldForMs(port: number): number {
    const now = performance.now()
    return now - (this.heldSince.get(port) ?? now)
  }
}
