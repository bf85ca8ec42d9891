import { bridgeHome, loadConfig } from '../config'
import { makeDaemon } from '../daemon'
import { failureReason } from '../failureReason'
import { reportError, setTelemetryMachine } from '../telemetry/reports'
import { bridgeSocketPath } from './runningBridge'

export async function run(): Promise<void> {
  const home = bridgeHome()
  const config = await loadConfig(home)
  const { url, token } = config
  if (!url || !token) throw new Error('Pair this machine first.')
  setTelemetryMachine(config.belongsTo ?? config.linkedBy, config.machineId)

  let isRunning = false
  const daemon = makeDaemon(home, { ...config, url, token }, bridgeSocketPath(), {
    // While it starts, the same failure also fails the start, which then says why.
    onLinkLost: (error) => void (isRunning && stopForLostLink(error)),
    onProfileError: (error) => console.error(`Couldn't remove a login profile: ${failureReason(error)}`),
  })

  async function stopForLostLink(error: unknown): Promise<void> {
    isRunning = false
    console.error('The bridge lost its room link. Sharing has stopped.')
    await Promise.allSettled([daemon.close(), reportError(error)])
    process.exit(1)
  }

  // Also during the start, which lasts as long as the room can't be reached. A second signal ends the process at once.
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => daemon.close().then(() => process.exit(0)))
  await daemon.start()
  isRunning = true
  console.log('Bridge running.')
}
