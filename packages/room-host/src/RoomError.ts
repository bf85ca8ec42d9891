import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

export type RoomErrorCode =
  | 'already_running'
  | 'damaged'
  | 'disk_failed'
  | 'disk_full'
  | 'no_access'
  | 'no_room'
  | 'port_in_use'
  | 'schema_mismatch'
  | 'not_proven'
  | 'not_started'
  | 'not_stopped'
  | 'sign_in_refused'
  | 'usage'

/** A fault of the room itself, not of one of its functions. The message says what to do about it. */
export class RoomError extends Error {
  override name = 'RoomError'

  constructor(
    readonly code: RoomErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function isDiskFull(error: unknown): boolean {
  return /^(ENOSPC|EDQUOT|EFBIG)$/.test(systemErrorCode(error) ?? '')
}

export function diskFull(folder: string, cause: unknown): RoomError {
  return new RoomError('disk_full', `The disk that holds ${folder} is full: free some space and try again.`, { cause })
}

export function damagedRoom(folder: string, fault: string, cause?: unknown): RoomError {
  const remedy =
    'Put a backup in its place with `npx varlo-room restore`, or move the folder away to start an empty room.'
  return new RoomError('damaged', `The room in ${folder} is damaged: ${fault}. ${remedy}`, { cause })
}

/** For a failure while working in the room's data folder. */
export function asRoomError(cause: unknown, folder: string, platform = process.platform): RoomError {
  if (cause instanceof RoomError) return cause
  const code = systemErrorCode(cause) ?? ''
  if (isDiskFull(cause)) return diskFull(folder, cause)
  if (/^(EACCES|EPERM|EROFS|ENOTDIR|EEXIST)$/.test(code)) {
    const sentence = `The room can't write to ${folder}: mend its permissions, or name another folder in VARLO_ROOM_DATA.`
    return new RoomError('no_access', sentence, { cause })
  }
  if (code === 'ERR_DLOPEN_FAILED' && platform === 'win32') {
    const runtime = `https://aka.ms/vs/17/release/vc_redist.${process.arch}.exe`
    const sentence = `The room can't load its database. Most likely Microsoft's Visual C++ runtime is missing: install ${runtime}, then try again.`
    return new RoomError('not_started', sentence, { cause })
  }
  return new RoomError('not_started', `The room met a fault (${messageOf(cause)}): see its log in ${folder}.`, {
    cause,
  })
}
