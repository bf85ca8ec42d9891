import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { BridgeChild } from '../../src/main/bridge/bridgeChild'
import { quitAfterBridge } from '../../src/main/bridge/quitAfterBridge'
import { startLogging } from '../../src/main/log/log'

// What the app does with its bridge, without a window: it links this computer, and quits once the file `quit` is there.
const [script = '', logsDir = '', code = '', roomUrl = '', quit = ''] = process.argv.slice(2)

startLogging({ logsDir, isDevelopment: false })
const bridge = new BridgeChild({
  executable: process.execPath,
  scriptMode: {},
  script,
  launchers: undefined,
  isDevelopment: false,
})
await bridge.pairThisComputer(code, roomUrl)
while (!existsSync(quit)) await sleep(20)
const mayQuit = quitAfterBridge(bridge, () => process.exit())
if (mayQuit()) process.exit()
