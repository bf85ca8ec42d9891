import { isRecord } from '@varlo/protocol/isRecord'
import { jwtVerify, SignJWT } from 'jose'
import type { CallKeys, Joiner } from './programMessages'

const TOKEN_LIFE = '10 min'

export interface Grant {
  callName: string
  /** Only in a token that lets its holder join. */
  identity?: string
  isAdmin: boolean
}

/** Nothing for a token that is forged, expired or names no call. */
export async function readGrant(token: string, { key, secret }: CallKeys): Promise<Grant | undefined> {
  try {
    const checks = { algorithms: ['HS256'], issuer: key, requiredClaims: ['exp'] }
    const { sub, video } = (await jwtVerify(token, Buffer.from(secret), checks)).payload
    if (!isRecord(video) || typeof video.room !== 'string') return undefined
    const identity = video.roomJoin === true && typeof sub === 'string' ? sub : undefined
    return { callName: video.room, identity, isAdmin: video.roomAdmin === true }
  } catch {
    return undefined
  }
}

/** What a client shows when it comes back. */
export function signJoinToken({ key, secret }: CallKeys, { callName, identity }: Joiner): Promise<string> {
  const video = { roomJoin: true, room: callName, canPublish: true, canSubscribe: true }
  return new SignJWT({ video })
    .setProtectedHeader({ alg: 'HS256' })
    .setIssuer(key)
    .setSubject(identity)
    .setExpirationTime(TOKEN_LIFE)
    .sign(Buffer.from(secret))
}
