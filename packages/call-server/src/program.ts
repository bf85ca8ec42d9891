import type { Socket } from 'node:net'
import { inspect } from 'node:util'
import { CallServer } from './callServer'
import type { FromCallServer, ToCallServer } from './programMessages'

// Only `varlo-room` starts this. It sends the settings first, then each connection that its port took.
let opening: Promise<CallServer> | undefined

process.on('message', (message: ToCallServer, socket) => {
  if (message.type === 'settings') opening = open(message)
  else void opening?.then((server) => socket && server.accept(socket as Socket))
})
process.on('disconnect', () => process.exit())
process.on('unhandledRejection', (error) => console.error(`A promise failed that nobody waited for: ${inspect(error)}`))

async function open({ keys, mediaPort }: Extract<ToCallServer, { type: 'settings' }>): Promise<CallServer> {
  const server = await CallServer.open(keys, mediaPort).catch((error) => {
    console.error(inspect(error))
    process.exit(1)
  })
  process.send?.({ mediaPort: server.mediaPort } satisfies FromCallServer)
  return server
}
