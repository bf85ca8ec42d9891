import { afterAll } from 'vitest'
import { standInElectron } from '../../../../stand-ins/electron/testing'
import { APP_ORIGIN, CHROMIUM_ORIGINS, FRAME_SCHEME } from '../../src/shared/origins'

const { app, ...frames } = CHROMIUM_ORIGINS
const frameOrigins = Object.entries(frames).map(([host, name]) => [`${FRAME_SCHEME}://${host}`, name])

/**
 * From now on, whatever this test file opens runs on the stand-in for Electron. Its pages know our origins by the names
 * that they have in an installed browser.
 */
export async function useElectron() {
  const electron = await standInElectron({ [APP_ORIGIN]: app, ...Object.fromEntries(frameOrigins) })
  afterAll(electron.remove)
  Object.assign(process.env, electron.env(), { VARLO_SHELL: '' })
  return electron
}
