import type { ChildProcess, SendHandle } from 'node:child_process'
import type { Server } from 'node:net'
import type { PortMessage, PortName } from './hostMessages'

/**
 * The supervisor's hold on the sockets that its hosts listen on. Between two hosts no other program can take their
 * ports, and whoever connects then is answered by the next one.
 */
export class HeldPorts {
  private readonly sockets = new Map<PortName, SendHandle>()

  get names(): PortName[] {
    return [...this.sockets.keys()]
  }

  hold({ name }: PortMessage, socket: SendHandle): void {
    this.sockets.set(name, socket)
  }

  handTo(host: ChildProcess): void {
    for (const [name, socket] of this.sockets) host.send({ type: 'port', name } satisfies PortMessage, socket, () => {})
  }

  /** Before the last host ends, or the next room would find them taken. */
  release(): void {
    for (const socket of this.sockets.values()) if (socket && 'close' in socket) socket.close()
    this.sockets.clear()
  }
}

export type TakenPorts = ReadonlyMap<PortName, object>

/** In the host: the sockets that the supervisor still holds of an earlier one. */
export function takePorts(names: PortName[]): Promise<TakenPorts> {
  const taken = new Map<PortName, object>()
  if (names.length === 0) return Promise.resolve(taken)
  return new Promise((resolve) => {
    process.on('message', function take({ name }: PortMessage, socket) {
      taken.set(name, socket as object)
      if (taken.size < names.length) return
      process.off('message', take)
      resolve(taken)
    })
  })
}

/** In the host: has the supervisor hold what this server listens on. */
export function leavePort(name: PortName, server: Server): void {
  // As a `Server` the supervisor would accept connections itself, and has nobody to answer them.
  const socket = Reflect.get(server, '_handle')
  process.send?.({ type: 'port', name } satisfies PortMessage, socket)
}
