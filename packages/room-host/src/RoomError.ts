export type RoomErrorCode =
  | 'already_running'
  | 'damaged'
  | 'disk_full'
  | 'no_access'
  | 'port_in_use'
  | 'schema_mismatch'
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

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

export function diskFull(folder: string, cause: unknown): RoomError {
  return new RoomError('disk_full', `The disk that holds ${folder} is full: free some space and try again.`, { cause })
}
