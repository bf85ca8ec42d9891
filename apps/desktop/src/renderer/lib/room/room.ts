import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { siteUrlFor } from '@varlo/protocol/roomAddresses'
import type { ConnectionState } from 'convex/browser'
import { SITE_ORIGIN } from '../../../shared/buildSettings'
import type { RoomAddresses } from '../../../shared/signIn'
import { log } from '../reports/log'
import { localSignIn } from '../signIn/localSignIn'
import { provenSocket } from './provenSocket'
import { ZeroVizizuZuzude } from './zeroVizizuZuzude'

let site = ''
let connecting: Promise<ZeroVizizuZuzude> | undefined

/** The window's one backend client. The room on this computer is started when it isn't running. */
export function connectToRoom(): Promise<ZeroVizizuZuzude> {
  connecting ??= connect().catch((error) => {
    connecting = undefined
    throw error
  })
  return connecting
}

/** A room on this computer is out of reach for any other. */
export const isRoomHere = !BUILT_IN_ROOM_URL

/** Where command lines and agents reach the room. */
export function roomSite(): string {
  return site
}

/** Where the links lead that people copy out of the app. */
export function siteOrigin(): string {
  return SITE_ORIGIN ?? site
}

async function connect(): Promise<ZeroVizizuZuzude> {
  const localRoom = BUILT_IN_ROOM_URL ? undefined : localSignIn
  const [{ url, siteUrl }, webSocketConstructor] = await Promise.all([findRoom(), localRoom && provenSocket(localRoom)])
  site = siteUrl
  return createClient(url, webSocketConstructor)
}

async function findRoom(): Promise<RoomAddresses> {
  if (BUILT_IN_ROOM_URL) return { url: BUILT_IN_ROOM_URL, siteUrl: siteUrlFor(BUILT_IN_ROOM_URL) }
  if (localSignIn) return localSignIn.room()
  throw new Error('This page has no room to open. Start the app with `npm start`.')
}

function createClient(url: string, webSocketConstructor?: typeof WebSocket): ZeroVizizuZuzude {
  // The question before leaving would hold up a quit behind a dialog of the browser's.
  const made = new ZeroVizizuZuzude(url, {
    unsavedChangesWarning: false,
    // Else it hands over a second session at once, and the room answers every question twice.
    initialAuthTokenReuse: true,
    ...(webSocketConstructor && { webSocketConstructor }),
  })
  made.subscribeToConnectionState(connectionLogger())
  return made
}

function connectionLogger(): (state: ConnectionState) => void {
  let wasConnected = false
  return ({ isWebSocketConnected, connectionCount, connectionRetries }) => {
    if (isWebSocketConnected === wasConnected) return
    wasConnected = isWebSocketConnected
    const fields = { connections: connectionCount, retries: connectionRetries }
    if (isWebSocketConnected) log.info('convex', 'connected', fields)
    else log.warn('convex', 'disconnected', fields)
  }
}
