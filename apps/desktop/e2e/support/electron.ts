import { standInElectron } from '../../../../stand-ins/electron/testing'
import { APP_ORIGIN, CHROMIUM_ORIGINS, FRAME_SCHEME } from '../../src/shared/origins'

const { app, ...frames } = CHROMIUM_ORIGINS
const frameOrigins = Object.entries(frames).map(([host, name]) => [`${FRAME_SCHEME}://${host}`, name])
const origins = { [APP_ORIGIN]: app, ...Object.fromEntries(frameOrigins) }

/** The stand-in for Electron. Its pages know our origins by the names that they have in an installed browser. */
export const openElectron = (setting: { platform?: NodeJS.Platform; isPackaged?: boolean } = {}) =>
  standInElectron({ origins, ...setting })
