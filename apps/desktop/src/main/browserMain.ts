import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { serveToBrowser } from './browser/serveToBrowser'
import { reportFailure } from './failure'
import { makeDataFolder, readLaunch } from './launch'
import { applicationDataFolder } from './shell/chromium/systemPrograms'

onClosedOutput()
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit())
try {
  const launch = readLaunch(import.meta.url)
  const address = await serveToBrowser(launch, makeDataFolder(launch, applicationDataFolder()))
  console.log(`There's no display here. Open this address in a browser on this computer; it works once:\n${address}`)
  console.log('Nothing links this computer by itself here: Settings, Machines, Link a machine has the commands for it.')
} catch (error) {
  reportFailure(error)
}
