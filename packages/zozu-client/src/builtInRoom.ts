import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { fetchFromRooms } from '@varlo/room-host/local/roomFetch'
import { RoomError } from '@varlo/room-host/RoomError'
import { sameOrigin, siteUrlFor } from './client/addresses'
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

/** Whoever needs the room on this computer first starts it. Nothing was sent meanwhile, so the request may be repeated. */
export function startingLocalRoom(env: Env): Fetch {
  const roomFetch = fetchFromRooms(env.VARLO_ROOM_DATA || undefined)
  return async (address, request) => {
    try {
      return await roomFetch(address, request)
    } catch (error) {
      const isAway =
        systemErrorCode(error) === 'ECONNREFUSED' || (error instanceof RoomError && error.code === 'not_proven')
      if (!isAway || BUILT_IN_URL || !sameOrigin(String(address), (await builtInUrl(env)) ?? '')) throw error
      const { ensureLocalRoom } = await import('@varlo/room-host/localRoom')
      await ensureLocalRoom(env.VARLO_ROOM_DATA || undefined)
      return roomFetch(address, request)
    }
  }
}
