const FRAME_HEAD_BYTES = 5
const TRAILER_FLAG = 0x80
const TICKET_FIELD = 2
const VARINT_BYTES_MAX = 5
const FIXED_BYTES: Record<number, number> = { 1: 8, 5: 4 }

/** Reads the gRPC-Web answer to `OpenMedia`. */
export function mediaTicketsIn(body: Buffer, contentType = ''): string[] {
  const bytes = contentType.includes('grpc-web-text') ? fromBase64(body.toString()) : body
  const tickets: string[] = []
  for (let at = 0; at + FRAME_HEAD_BYTES <= bytes.length; ) {
    const end = at + FRAME_HEAD_BYTES + bytes.readUInt32BE(at + 1)
    const isTrailer = bytes.readUInt8(at) & TRAILER_FLAG
    const ticket = !isTrailer && stringField(bytes.subarray(at + FRAME_HEAD_BYTES, end), TICKET_FIELD)
    if (ticket) tickets.push(ticket)
    at = end
  }
  return tickets
}

/** Each frame may be encoded and padded by itself. */
function fromBase64(text: string): Buffer {
  return Buffer.concat(text.split(/=+/).map((piece) => Buffer.from(piece, 'base64')))
}

function stringField(message: Buffer, wanted: number): string | undefined {
  let at = 0
  const varint = () => {
    let value = 0
    for (let group = 0; group < VARINT_BYTES_MAX && at < message.length; group++) {
      const byte = message.readUInt8(at++)
      value += (byte & 0x7f) * 128 ** group
      if (byte < 0x80) return value
    }
    return undefined
  }
  for (let tag = varint(); tag !== undefined; tag = varint()) {
    const wireType = tag % 8
    const length = wireType === 2 || wireType === 0 ? varint() : FIXED_BYTES[wireType]
    if (length === undefined) return undefined
    if (tag === wanted * 8 + 2) return message.toString('utf8', at, at + length)
    if (wireType !== 0) at += length
  }
  return undefined
}
