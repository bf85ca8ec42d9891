import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { siteUrlFor } from '@varlo/protocol/roomAddresses'
import { POSTHOG_ASSETS_HOST, POSTHOG_HOST } from '../../shared/buildSettings'
import { FRAME_SCHEME, originOf } from '../../shared/origins'
import type { RoomAddresses } from '../../shared/signIn'
import { CALL_SERVER, SIGN_IN_KEY } from '../buildSettings'
import type { RoomSignIn } from '../signIn/localSignIn'

const SIGN_IN_DEVELOPMENT = 'https://*.clerk.accounts.dev'
const SIGN_IN_TELEMETRY = ['https://clerk-telemetry.com', 'https://*.clerk-telemetry.com']
const BOT_CHALLENGE = 'https://challenges.cloudflare.com'
const BOT_PROTECTION = 'https://*.protect.clerk.com'
const HOSTED_ROOMS = ['https://*.convex.cloud', 'wss://*.convex.cloud', 'https://*.convex.site']
const LIVEKIT = ['wss://*.livekit.cloud', 'https://*.livekit.cloud', 'https://integrations.livekit.io']
const LOOPBACK = 'http://127.0.0.1:*'

/** For each page anew: a backup that is put in the place of the room on this computer may have other addresses. */
export async function pagePolicy(signIn: Pick<RoomSignIn, 'addresses'> | undefined): Promise<string> {
  const room = BUILT_IN_ROOM_URL
    ? { url: BUILT_IN_ROOM_URL, siteUrl: siteUrlFor(BUILT_IN_ROOM_URL) }
    : await signIn?.addresses()
  return appCsp(clerkHost(SIGN_IN_KEY), room, CALL_SERVER)
}

export function appCsp(signInHost: string | undefined, ownRoom?: RoomAddresses, ownCallServer = ''): string {
  const signIn = [signInHost ? `https://${signInHost}` : SIGN_IN_DEVELOPMENT, SIGN_IN_DEVELOPMENT]
  const room = ownRoom ? [ownRoom.url, ownRoom.siteUrl].map((address) => new URL(address).origin) : []
  const directives = {
    'default-src': ["'self'"],
    // The noise filter of calls compiles WebAssembly and loads its code from blobs.
    'script-src': [
      "'self'",
      "'unsafe-inline'",
      "'wasm-unsafe-eval'",
      'blob:',
      ...signIn,
      BOT_CHALLENGE,
      BOT_PROTECTION,
    ],
    'style-src': ["'self'", "'unsafe-inline'", 'https://fonts.googleapis.com'],
    'font-src': ["'self'", 'data:', 'https://fonts.gstatic.com'],
    'img-src': ["'self'", 'data:', 'blob:', 'https:', ...room],
    'connect-src': [
      "'self'",
      ...signIn,
      `${BOT_PROTECTION}:*`,
      ...SIGN_IN_TELEMETRY,
      ...HOSTED_ROOMS,
      ...LIVEKIT,
      POSTHOG_HOST,
      POSTHOG_ASSETS_HOST,
      LOOPBACK,
      'ws://127.0.0.1:*',
      ...room,
      ...[ownRoom?.url ?? '', ownCallServer].flatMap(requestsAndSockets),
    ],
    'frame-src': [`${FRAME_SCHEME}:`, "'self'", LOOPBACK, BOT_CHALLENGE, BOT_PROTECTION, ...signIn],
    'worker-src': ["'self'", 'blob:'],
    'form-action': ["'self'"],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
    // A frame that the page holds must not hold the page in turn. The app's own pages may show each other.
    'frame-ancestors': ["'self'"],
  }
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources].join(' '))
    .join('; ')
}

function requestsAndSockets(address: string): string[] {
  const origin = originOf(address)
  return origin ? [origin.replace(/^ws/, 'http'), origin.replace(/^http/, 'ws')] : []
}

/** The sign-in service's host, which its publishable key spells out in base64. */
export function clerkHost(publishableKey: string): string | undefined {
  const encoded = publishableKey.split('_')[2] ?? ''
  const host = Buffer.from(encoded, 'base64').toString().replace(/\$$/, '')
  return /^[a-z0-9.-]+$/i.test(host) ? host : undefined
}
