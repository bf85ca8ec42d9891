import type { Codec } from '../sdp/offer'

/** What the first bytes of a packet's payload say. */
export interface PayloadHead {
  /** A decoder can start here. */
  isStart: boolean
  /** Where the 15 bits of the picture's number stand. */
  pictureIdAt?: number
  /** Where the count of the base layer's pictures stands. */
  baseIndexAt?: number
}

export function readPayloadHead(codec: Codec, payload: Buffer): PayloadHead {
  if (codec === 'opus' || payload.length === 0) return { isStart: codec === 'opus' }
  return codec === 'VP8' ? readVp8(payload) : readVp9(payload)
}

// RFC 7741, section 4.2.
function readVp8(payload: Buffer): PayloadHead {
  const first = payload.readUInt8(0)
  const isExtended = (first & 0x80) !== 0
  const fields = isExtended ? payload.readUInt8(1) : 0
  const picture = readPictureId(payload, isExtended ? 2 : 1, (fields & 0x80) !== 0)
  const baseIndexAt = fields & 0x40 ? picture.next : undefined
  const frameAt = picture.next + (fields & 0x40 ? 1 : 0) + (fields & 0x30 ? 1 : 0)
  const beginsFrame = (first & 0x17) === 0x10
  return { isStart: beginsFrame && (payload.readUInt8(frameAt) & 1) === 0, pictureIdAt: picture.at, baseIndexAt }
}

// RFC 9628, section 4.2.
function readVp9(payload: Buffer): PayloadHead {
  const first = payload.readUInt8(0)
  const picture = readPictureId(payload, 1, (first & 0x80) !== 0)
  const countsBasePictures = (first & 0x30) === 0x20
  const beginsIndependentFrame = (first & 0x48) === 0x08
  return {
    isStart: beginsIndependentFrame,
    pictureIdAt: picture.at,
    baseIndexAt: countsBasePictures ? picture.next + 1 : undefined,
  }
}

/** Chromium always writes the long form. */
function readPictureId(payload: Buffer, at: number, isPresent: boolean): { at?: number; next: number } {
  if (!isPresent) return { next: at }
  return payload.readUInt8(at) & 0x80 ? { at, next: at + 2 } : { next: at + 1 }
}
