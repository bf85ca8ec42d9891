import type { BridgeChild } from './bridgeChild'

/**
 * Ends the bridge at the first call, and answers whether the quit may go ahead. Windows ends what a program has started
 * together with it, so there the quit waits: else the room would show runs as live that have gone.
 */
export function quitAfterBridge(
  bridge: Pick<BridgeChild, 'close'>,
  quit: () => void,
  platform = process.platform,
): () => boolean {
  let isEnding = false
  let mayQuit = platform !== 'win32'
  async function endBridge(): Promise<void> {
    isEnding = true
    // A bridge that can't even be ended mustn't keep the app open.
    await bridge.close().catch(() => {})
    if (mayQuit) return
    mayQuit = true
    quit()
  }
  return () => {
    if (!isEnding) void endBridge()
    return mayQuit
  }
}
