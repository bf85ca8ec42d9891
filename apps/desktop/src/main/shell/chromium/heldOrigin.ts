import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { CHROMIUM_ORIGINS } from '../../../shared/origins'

const HOST = '127.0.0.1'

/**
 * A rule for the browser's names that leads the app's origin to where nobody ever answers. So the window can open on the
 * app's address before we can answer it there, and its process is ready by then.
 */
export async function holdOrigin(): Promise<string> {
  const silence = createServer((connection) => connection.on('error', () => {}).resume())
  await once(silence.listen(0, HOST).unref(), 'listening')
  return `MAP ${new URL(CHROMIUM_ORIGINS.app).host} ${HOST}:${(silence.address() as AddressInfo).port}`
}
