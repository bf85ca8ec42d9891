import { messageOf } from '@varlo/protocol/messageOf'

/** A failure of the Roda API, or of reaching it. `status` is 0 when no HTTP answer was involved. */
export class ZozuApiError extends Error {
  override name = 'ZozuApiError'

  constructor(
    readonly code: string,
    readonly status: number,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** A failure in how the command line was used or configured. */
export class CliError extends Error {
  override name = 'CliError'

  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function usageError(message: string): CliError {
  return new CliError('usage', message)
}

export function badResponse(message: string, status = 200): ZozuApiError {
  return new ZozuApiError('bad_response', status, message)
}

export function networkError(what: string, cause: unknown): ZozuApiError {
  return new ZozuApiError('network_error', 0, `${what}: ${requestFailure(cause)}`, { cause })
}

export function hasCode(error: unknown, code: string): error is ZozuApiError {
  return error instanceof ZozuApiError && error.code === code
}

/** `fetch` says "fetch failed" for everything, and keeps the reason in the cause. */
export function requestFailure(error: unknown): string {
  const reason = error instanceof Error && error.cause instanceof Error ? error.cause.message : ''
  return reason ? `${messageOf(error)} (${reason})` : messageOf(error)
}
