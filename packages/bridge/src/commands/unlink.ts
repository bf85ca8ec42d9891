import { bridgeHome, forgetPairing, forgetPairingFiles, updateConfig } from '../config'
import { askBridgeIfRunning } from './runningBridge'

export async function unlink(): Promise<void> {
  const home = bridgeHome()
  if (!(await askBridgeIfRunning({ type: 'unlink' }))) await forgetPairingFiles(home)
  await updateConfig(home, forgetPairing)
  console.log('Machine unlinked.')
}
