import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { sameOrigin, siteUrlFor } from './client/addresses'
import { quickFetch } from './client/quickFetch'
import type { Fetch } from './client/requests'
import type { Env } from './home'

/** The Roda API address of the hosted deployment that this build was made for. */
export const BUILT_IN_URL = BUILT_IN_ROOM_URL && siteUrlFor(BUILT_IN_ROOM_URL)

/** A build without a deployment belongs to the room on this computer, once that has run. */
export async function builtInUrl(env: Env): Promise<string | undefined> {
  if (BUILT_IN_URL) return BUILT_IN_URL
  const { readLocalRoom } = await import('@varlo/room-host/localRoom')
  return readLocalRoom(env.VARLO_ROOM_DATA || undefined)?.siteUrl
}

/** Whoever needs the room on this computer first starts it. A refused connection has sent nothing, so it may be repeated. */
export function startingLocalRoom(env: Env): Fetch {
  return async (address, request) => {
    try {
      return await quickFetch(address, request)
    } catch (error) {
      const isRefused = systemErrorCode(error) === 'ECONNREFUSED'
      if (!isRefused || BUILT_IN_URL || !sameOrigin(String(address), (await builtInUrl(env)) ?? '')) throw error
      const { ensureLocalRoom } = await import('@varlo/room-host/localRoom')
      await ensureLocalRoom(env.VARLO_ROOM_DATA || undefined)
      return quickFetch(address, request)
    }
  }
}
