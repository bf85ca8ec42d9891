import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { onTestFinished } from 'vitest'

/** A way to the room that can be as long as an ocean is wide, and break. Give `to` a bridge as `through`. */
export function slowLine({ delayMs = 0 } = {}) {
  const sockets = new Set<Socket>()
  let isCut = false
  /** Each piece arrives `delayMs` later, in order, and none while the line is cut. */
  const pipe = (from: Socket, to: Socket) => {
    sockets.add(from)
    from.on('error', () => {}).on('data', (data) => setTimeout(() => to.write(data), delayMs))
    from.on('close', () => {
      sockets.delete(from)
      setTimeout(() => to.destroy(), delayMs)
    })
    if (isCut) from.pause()
  }
  return {
    async to(url: string): Promise<string> {
      const { hostname, port } = new URL(url)
      const server = createServer({ noDelay: true }, (near) => {
        const far = connect({ host: hostname, port: Number(port), noDelay: true })
        pipe(near, far)
        pipe(far, near)
      })
      await once(server.listen(0, '127.0.0.1'), 'listening')
      onTestFinished(() => {
        server.close()
        for (const socket of sockets) socket.destroy()
      })
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    },
    cut() {
      isCut = true
      for (const socket of sockets) socket.pause()
    },
    mend() {
      isCut = false
      for (const socket of sockets) socket.resume()
    },
  }
}
