import { isRecord } from '@varlo/protocol/isRecord'

/** A point on a page: the page counted from 1, the point as fractions of its width and height. */
export interface PageSpot {
  page: number
  x: number
  y: number
}

export type PdfPin = PageSpot & { id: string; n: number }

export interface ShownPins {
  pins: PdfPin[]
  selected?: unknown
  draft?: PageSpot
}

export type FromApp =
  | { type: 'load'; data: ArrayBuffer }
  | ({ type: 'pins' } & ShownPins)
  | { type: 'placing'; placing: boolean }
  | { type: 'reveal'; id: unknown }
  | { type: 'theme'; dark: boolean; colors: [name: string, value: string][] }

type ToApp =
  | { type: 'ready' }
  | { type: 'escape' }
  | { type: 'loaded'; pages: number }
  | { type: 'failed'; message: string }
  | ({ type: 'place' } & PageSpot)
  | { type: 'select'; id: string }

export function tellApp(message: ToApp): void {
  parent.postMessage({ source: 'varlo-frame', ...message }, '*')
}

export function readFromApp(message: unknown): FromApp | undefined {
  if (!isRecord(message) || message.source !== 'varlo-room') return undefined
  const { type, data, pins, selected, draft } = message
  if (type === 'load' && data instanceof ArrayBuffer) return { type, data }
  if (type === 'placing') return { type, placing: message.placing === true }
  if (type === 'reveal') return { type, id: message.id }
  if (type === 'theme') return { type, dark: message.dark !== false, colors: readColors(message.colors) }
  if (type !== 'pins') return undefined
  return {
    type,
    pins: Array.isArray(pins) ? pins.filter(isPin) : [],
    selected,
    draft: isSpot(draft) ? draft : undefined,
  }
}

function readColors(colors: unknown): [string, string][] {
  return Object.entries(isRecord(colors) ? colors : {}).flatMap(([name, value]) =>
    /^[a-z-]+$/.test(name) && typeof value === 'string' && /^#[0-9a-f]{3,8}$/i.test(value) ? [[name, value]] : [],
  )
}

function isPin(value: unknown): value is PdfPin {
  return isRecord(value) && typeof value.id === 'string' && typeof value.n === 'number' && isSpot(value)
}

function isSpot(value: unknown): value is PageSpot {
  return isRecord(value) && [value.page, value.x, value.y].every(Number.isFinite)
}
