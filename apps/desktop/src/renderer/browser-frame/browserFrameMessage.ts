// All that crosses between the window and the shared browser's frame.
import { EMBED_URL } from '@varlo/backend/lib/sharedBrowsers'
import { isRecord } from '@varlo/protocol/isRecord'

export const FROM_APP = 'varlo-room'
export const FROM_FRAME = 'varlo-browser-frame'

export type AppMessage =
  { type: 'connect'; embedUrl: string; ticket: string; volume: number } | { type: 'volume'; volume: number }

/** None of these repeats the address or the ticket. */
export type BrowserFrameMessage =
  | { type: 'ready' }
  | { type: 'state'; state: string }
  | { type: 'closing'; inMs: number | null; reason: string }
  | { type: 'ended'; reason: string }
  | { type: 'error'; message: string }

export function isVolume(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1
}

export function readAppMessage(data: unknown): AppMessage | 'bad-connect' | null {
  if (!isRecord(data) || data.source !== FROM_APP) return null
  const { type, embedUrl, ticket, volume } = data
  if (type === 'volume') return isVolume(volume) ? { type, volume } : null
  if (type !== 'connect') return null
  const isWhole = typeof embedUrl === 'string' && typeof ticket === 'string' && isVolume(volume)
  return isWhole && EMBED_URL.test(embedUrl) ? { type, embedUrl, ticket, volume } : 'bad-connect'
}

/** The frame runs the service's code, so the window takes nothing from it on trust. */
export function readFrameMessage(data: unknown): BrowserFrameMessage | null {
  if (!isRecord(data) || data.source !== FROM_FRAME) return null
  const { type, state, inMs, reason, message } = data
  if (type === 'ready') return { type }
  if (type === 'state' && typeof state === 'string') return { type, state }
  if (type === 'error' && typeof message === 'string') return { type, message }
  if (typeof reason !== 'string') return null
  if (type === 'closing') return { type, inMs: typeof inMs === 'number' ? inMs : null, reason }
  return type === 'ended' ? { type, reason } : null
}
