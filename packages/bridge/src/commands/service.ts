import { bridgeHome, loadConfig } from '../config'
import { bridgeRunning } from '../local/localClient'
import { installService, serviceActive, serviceStatus, uninstallService } from '../service/service'
import { bridgeSocketPath, whyItWaits } from './runningBridge'

export async function service([action, ...words]: string[]): Promise<void> {
  if (action === 'uninstall') return uninstallService()
  if (action === 'status') return status()
  if (action !== 'install') throw new Error('Usage: varlo-bridge service install [--no-linger] | uninstall | status')
  const { url, token } = await loadConfig(bridgeHome())
  if (!url || !token) throw new Error('Pair this machine first: varlo-bridge pair <code> --url <convex url>.')
  if ((await bridgeRunning(bridgeSocketPath())) && !(await serviceActive())) {
    throw new Error(
      'A bridge is already running here (varlo-bridge run, or the Varlo Roda app). Stop it, then install the service.',
    )
  }
  await installService({ linger: !words.includes('--no-linger') })
}

async function status(): Promise<void> {
  await serviceStatus()
  const reason = await whyItWaits()
  if (reason) console.log(reason)
}
