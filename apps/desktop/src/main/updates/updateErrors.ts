import { isRecord } from '@varlo/protocol/isRecord'
import { type Channel, channelOf, type UpdateFailure } from '../../shared/updateSpec'

const CODES = {
  channel: 'ERR_VARLO_UPDATE_CHANNEL',
  signature: 'ERR_VARLO_UPDATE_SIGNATURE',
  mismatch: 'ERR_VARLO_UPDATE_MISMATCH',
}

const OFFLINE_CODES = [
  ...['ENOTFOUND', 'EAI_AGAIN', 'ECONNREFUSED', 'ECONNRESET', 'ETIMEDOUT', 'ENETUNREACH', 'EHOSTUNREACH'],
  ...['ERR_INTERNET_DISCONNECTED', 'ERR_NAME_NOT_RESOLVED', 'ERR_NETWORK_CHANGED', 'ERR_NETWORK_IO_SUSPENDED'],
  ...['ERR_CONNECTION_REFUSED', 'ERR_CONNECTION_RESET', 'ERR_CONNECTION_CLOSED', 'ERR_CONNECTION_TIMED_OUT'],
  ...['ERR_TIMED_OUT', 'ERR_ADDRESS_UNREACHABLE', 'ERR_PROXY_CONNECTION_FAILED'],
]

export class UpdateRefusedError extends Error {
  override name = 'UpdateRefusedError'
  readonly code: string

  constructor(
    readonly kind: UpdateFailure | 'mismatch',
    version: string,
    reason: string,
  ) {
    super(`Update ${version} ${kind === 'mismatch' ? 'not installed' : 'refused'}: ${reason}`)
    this.code = CODES[kind]
  }
}

export function wrongChannel(version: string, ours: Channel | null): UpdateRefusedError {
  const theirs = channelOf(version)
  const reason = theirs
    ? `it's for the ${theirs} channel, and this app is on ${ours ?? 'none'}`
    : 'it belongs to no release channel'
  return new UpdateRefusedError('channel', version, reason)
}

/** All that is logged and reported of a failure: its message may name paths. */
export function errorCode(error: unknown): string {
  const { code, statusCode, message } = isRecord(error) ? error : {}
  if (typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,63}$/.test(code)) return code
  if (typeof statusCode === 'number') return `HTTP_${statusCode}`
  return (typeof message === 'string' && /net::(ERR_[A-Z_]+)/.exec(message)?.[1]) || 'UNKNOWN'
}

/** Such a failure comes again at every check until the network is back, and says nothing about our code. */
export function isOffline(code: string): boolean {
  return OFFLINE_CODES.includes(code)
}
