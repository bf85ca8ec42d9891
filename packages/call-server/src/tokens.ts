import { isRecord } from '@varlo/protocol/isRecord'
import { jwtVerify } from 'jose'
import type { CallKeys } from './programMessages'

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
