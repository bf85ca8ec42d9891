import { APP_SCHEME } from './origins'

export type DeepLink = { kind: 'invite'; token: string } | { kind: 'open'; path: string[] }

const MAX_LINK_LENGTH = 2048
export const TOKEN = /^[\w-]{8,128}$/
export const SEGMENT = /^[\w-]{1,64}$/

export function parseDeepLink(value: unknown): DeepLink | undefined {
  if (typeof value !== 'string' || value.length > MAX_LINK_LENGTH || !URL.canParse(value)) return undefined
  const { protocol, host, pathname } = new URL(value)
  if (protocol !== `${APP_SCHEME}:`) return undefined
  const pieces = pathname.split('/').filter(Boolean)
  if (host === 'invite') return inviteLink(pieces)
  if (host === 'open') return openLink(pieces)
  return undefined
}

export function deepLinkFromArgv(args: readonly string[]): DeepLink | undefined {
  return args
    .filter((argument) => argument.startsWith(`${APP_SCHEME}://`))
    .map(parseDeepLink)
    .find(Boolean)
}

export function decodeSafe(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

function inviteLink([piece = '', ...more]: string[]): DeepLink | undefined {
  const token = decodeSafe(piece)
  return token && more.length === 0 && TOKEN.test(token) ? { kind: 'invite', token } : undefined
}

function openLink(path: string[]): DeepLink | undefined {
  const isPlace = path.length >= 2 && path.length <= 6 && path[0] === 'team'
  return isPlace && path.every((piece) => SEGMENT.test(piece)) ? { kind: 'open', path } : undefined
}
