import { onClosedOutput } from '@varlo/protocol/closedOutput'
import { serveToBrowser } from './browser/serveToBrowser'
import { reportFailure } from './failure'
import { makeDataFolder, readLaunch } from './launch'
import { applicationDataFolder } from './shell/chromium/systemPrograms'

const HOW_TO_LINK =
  'Nothing links this computer by itself here. Get a code in Settings, Machines, Link a machine; put `npx` before the command that it shows, and then run `npx varlo-bridge run`.'

onClosedOutput()
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit())
try {
  const launch = readLaunch(import.meta.url)
  const address = await serveToBrowser(launch, makeDataFolder(launch, applicationDataFolder()))
  console.log(`There's no display here. Open this address in a browser on this computer; it works once:\n${address}`)
  console.log(HOW_TO_LINK)
} catch (error) {
  reportFailure(error)
}
