import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { ensureLocalRoom, readLocalRoom } from '@varlo/room-host/localRoom'

/** The room to pair with when none is named: the build's own, else the one on this computer. */
export function defaultRoomUrl(): string | undefined {
  return BUILT_IN_ROOM_URL ?? readLocalRoom()?.url
}

/** The room on this computer is started by whoever needs it first, which after a boot may be the bridge. */
export async function wakeLocalRoom(url: string): Promise<void> {
  if (readLocalRoom()?.url === url) await ensureLocalRoom()
}
