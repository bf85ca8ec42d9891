import { isRecord } from '@varlo/protocol/isRecord'
import { bridgeHome, loadConfig } from '../config'
import { waitingSentence } from '../link/holding'
import { bridgeRunning, localRequest } from '../local/localClient'
import { installService, serviceActive, serviceStatus, uninstallService } from '../service/service'
import { bridgeSocketPath } from './runningBridge'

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
  const link = await localRequest(bridgeSocketPath(), { type: 'link' }, { timeoutMs: 3000 }).catch(() => {})
  if (isRecord(link) && typeof link.heldBy === 'string') console.log(waitingSentence(link.heldBy))
}
