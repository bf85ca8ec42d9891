/*
 * Logs errors and promise rejections that nothing in the window caught, an error with its place in
 * the bundle.
 */
import { APP_ORIGIN } from '../../../shared/origins'
import { nameBlob } from './blobScripts'
import { errorFields, log } from './log'

export function logUncaught(): void {
  window.addEventListener('error', (event) => {
    log.error('uncaught', 'uncaught error', { ...errorFields(event.error ?? event.message), where: placeOf(event) })
  })
  window.addEventListener('unhandledrejection', (event) => {
    log.error('uncaught', 'unhandled rejection', errorFields(event.reason))
  })
}

function placeOf({ filename, lineno, colno }: ErrorEvent): string {
  if (!filename) return 'unknown'
  // The slash keeps an origin from matching a longer one, such as port 51 and port 5173.
  const ownOrigin = [APP_ORIGIN, location.origin].find((origin) => filename.startsWith(`${origin}/`))
  return `${ownOrigin ? filename.slice(ownOrigin.length + 1) : nameBlob(filename)}:${lineno}:${colno}`
}
