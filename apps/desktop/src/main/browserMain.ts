import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { shQuoteIfNeeded } from '@varlo/protocol/quoting'
import { serveToBrowser } from './browser/serveToBrowser'
import { reportFailure } from './failure'
import { type Launch, makeDataFolder, readLaunch } from './launch'
import { applicationDataFolder } from './shell/chromium/systemPrograms'

onClosedOutput()
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit())
try {
  const launch = readLaunch(import.meta.url)
  const address = await serveToBrowser(launch, makeDataFolder(launch, applicationDataFolder()))
  console.log(`There's no display here. Open this address in a browser on this computer; it works once:\n${address}`)
  console.log(howToLink(launch))
} catch (error) {
  reportFailure(error)
}

function howToLink({ ownBridgeHome }: Launch): string {
  const npx = ownBridgeHome ? `VARLO_BRIDGE_HOME=${shQuoteIfNeeded(ownBridgeHome)} npx` : 'npx'
  return `Nothing links this computer by itself here. Get a code in Settings, Machines, Link a machine; put \`${npx}\` before the command that it shows, and then run \`${npx} varlo-bridge run\`.`
}
