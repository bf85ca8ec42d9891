import { askBridge } from './runningBridge'

export async function stopSharing(): Promise<void> {
  await askBridge({ type: 'stop-sharing' })
  console.log('Sharing stopped.')
}
