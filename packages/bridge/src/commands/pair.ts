import { bridgeHome } from '../config'
import { pairMachine } from '../link/pairing'
import { defaultRoomUrl } from '../link/roomAddress'
import { bridgeRunning } from '../local/localClient'
import { bridgeSocketPath } from './runningBridge'
import { flag } from './words'

export async function pair(words: string[]): Promise<void> {
  const [code] = words
  const url = words.includes('--url') ? flag(words, '--url') : defaultRoomUrl()
  if (!code || code.startsWith('--') || !url) throw new Error('Usage: varlo-bridge pair <code> --url <convex url>')
  if (await bridgeRunning(bridgeSocketPath())) {
    throw new Error(
      'A bridge is running with this config. Stop it first (end varlo-bridge run, quit the Varlo Roda app, or systemctl --user stop varlo-bridge), then pair again.',
    )
  }
  await pairMachine(bridgeHome(), url, code)
  console.log('Machine paired. Run varlo-bridge run to share terminals.')
}
