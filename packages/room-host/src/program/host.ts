import { inspect } from 'node:util'
import { asRoomError, RoomError } from '../RoomError'
import type { HostMessage, HostOptions } from './hostMessages'
import { logTo } from './logFile'

// The process that serves the room. Only the supervisor starts it, and it starts another whenever this one ends.
const options: HostOptions = JSON.parse(process.argv[2] ?? '')
const log = logTo(options.dataFolder)
let isClosing = false

process.umask(0o077)
process.on('unhandledRejection', (error) => log(`A promise failed that nobody waited for: ${inspect(error)}`))
for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, close)

// It loads the database, and when that fails, the person should hear why.
const opening = import('./openHost').then(({ openHost }) => openHost(options, fail))
opening.then(({ localRoom, mark }) => tell({ type: 'ready', room: localRoom, mark }), fail)

function fail(error: unknown): void {
  if (!(error instanceof RoomError)) log(inspect(error))
  const { code, message } = asRoomError(error, options.dataFolder)
  tell({ type: 'failed', code, message }, () => process.exit(1))
}

function tell(message: HostMessage, then: () => void = () => {}): void {
  process.send?.(message, undefined, undefined, then)
}

function close(): void {
  if (isClosing) return
  isClosing = true
  void opening.then((host) => host.close()).finally(() => process.exit())
}
