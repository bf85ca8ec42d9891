const TRANSPORT_FEEDBACK = 205
const PICTURE_FEEDBACK = 206
// The first format of each: a list of lost packets, and "the picture is lost".
const FIRST_FORMAT = 1
const HEAD_BYTES = 12
const OWN_SSRC = 1

/** What a viewer asks of the stream `ssrc`: the packets in `lost` again, or without those a key frame. */
export interface Feedback {
  ssrc: number
  lost?: number[]
}

/** Of a compound RTCP packet. Reports and all else in it are passed over. */
export function readFeedback(compound: Buffer): Feedback[] {
  const found: Feedback[] = []
  for (let rest = compound; rest.length >= 4; ) {
    const packet = rest.subarray(0, (rest.readUInt16BE(2) + 1) * 4)
    rest = rest.subarray(packet.length)
    if (packet.length < HEAD_BYTES || (packet.readUInt8(0) & 0x1f) !== FIRST_FORMAT) continue
    const ssrc = packet.readUInt32BE(8)
    if (packet[1] === PICTURE_FEEDBACK) found.push({ ssrc })
    if (packet[1] === TRANSPORT_FEEDBACK) found.push({ ssrc, lost: readLost(packet.subarray(HEAD_BYTES)) })
  }
  return found
}

export function writeFeedback({ ssrc, lost }: Feedback): Buffer {
  const packet = Buffer.alloc(HEAD_BYTES + 4 * (lost?.length ?? 0))
  packet.writeUInt8(0x80 | FIRST_FORMAT, 0)
  packet.writeUInt8(lost ? TRANSPORT_FEEDBACK : PICTURE_FEEDBACK, 1)
  packet.writeUInt16BE(packet.length / 4 - 1, 2)
  packet.writeUInt32BE(OWN_SSRC, 4)
  packet.writeUInt32BE(ssrc, 8)
  for (const [index, sequence] of (lost ?? []).entries()) packet.writeUInt16BE(sequence, HEAD_BYTES + 4 * index)
  return packet
}

/** Each entry is one lost packet, and a bit for each of the sixteen after it. */
function readLost(entries: Buffer): number[] {
  const lost: number[] = []
  for (let at = 0; at + 4 <= entries.length; at += 4) {
    const first = entries.readUInt16BE(at)
    const bits = (entries.readUInt16BE(at + 2) << 1) | 1
    for (let step = 0; step <= 16; step++) if (bits & (1 << step)) lost.push((first + step) & 0xffff)
  }
  return lost
}
