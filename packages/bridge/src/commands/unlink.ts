import { bridgeHome, forgetPairing, forgetPairingFiles, loadConfig, updateConfig } from '../config'
import { askBridgeIfRunning } from './runningBridge'

export async function unlink(): Promise<void> {
  const home = bridgeHome()
  // A file that can't be read stops the command before anything is deleted.
  await loadConfig(home)
  if (!(await askBridgeIfRunning({ type: 'unlink' }))) await forgetPairingFiles(home)
  await updateConfig(home, forgetPairing)
  console.log('Machine unlinked.')
}
