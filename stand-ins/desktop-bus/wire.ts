/** The D-Bus wire format, little-endian, for the few types that banners and power events use. */

export type Value = string | number | boolean | string[]

export interface Message {
  type: number
  serial: number
  fields: Map<number, Value>
  body: Buffer
}

export const METHOD_CALL = 1
export const METHOD_RETURN = 2
export const SIGNAL = 4
export const FIELD = { path: 1, interface: 2, member: 3, replySerial: 5, destination: 6, sender: 7, signature: 8 }

const FIELD_TYPES: Record<number, string> = { 1: 'o', 5: 'u', 8: 'g' }
const FIXED_HEADER_BYTES = 16

export function encode(type: number, serial: number, fields: [number, Value][], signature = '', values: Value[] = []) {
  const body = new Writer()
  for (const [index, valueType] of typesOf(signature).entries()) body.put(valueType, values[index] ?? '')

  const header = new Writer([0x6c, type, 0, 1]).put('u', body.bytes.length).put('u', serial).put('u', 0)
  for (const [code, value] of [...fields, [FIELD.signature, signature] as const]) {
    const fieldType = FIELD_TYPES[code] ?? 's'
    header.align(8).bytes.push(code)
    header.put('g', fieldType).put(fieldType, value)
  }
  const fieldBytes = header.bytes.length - FIXED_HEADER_BYTES
  const message = Buffer.from([...header.align(8).bytes, ...body.bytes])
  message.writeUInt32LE(fieldBytes, 12)
  return message
}

/** The first message of `bytes` and its length; nothing while it is still arriving. */
export function decode(bytes: Buffer): [Message, number] | undefined {
  if (bytes.length < FIXED_HEADER_BYTES) return undefined
  const fieldsEnd = FIXED_HEADER_BYTES + bytes.readUInt32LE(12)
  const bodyStart = aligned(fieldsEnd, 8)
  const end = bodyStart + bytes.readUInt32LE(4)
  if (bytes.length < end) return undefined

  const reader = new Reader(bytes, FIXED_HEADER_BYTES)
  const fields = new Map<number, Value>()
  while (reader.at < fieldsEnd) {
    reader.at = aligned(reader.at, 8)
    const code = bytes.readUInt8(reader.at++)
    const type = reader.text('g')
    fields.set(code, type === 'u' ? reader.number() : reader.text(type))
  }
  return [
    { type: bytes.readUInt8(1), serial: bytes.readUInt32LE(8), fields, body: bytes.subarray(bodyStart, end) },
    end,
  ]
}

export class Reader {
  constructor(
    private readonly bytes: Buffer,
    public at = 0,
  ) {}

  number(): number {
    this.at = aligned(this.at, 4) + 4
    return this.bytes.readUInt32LE(this.at - 4)
  }

  text(type = 's'): string {
    const length = type === 'g' ? this.bytes.readUInt8(this.at++) : this.number()
    this.at += length + 1
    return this.bytes.toString('utf8', this.at - length - 1, this.at - 1)
  }

  texts(): string[] {
    const end = this.number() + this.at
    const texts: string[] = []
    while (this.at < end) texts.push(this.text())
    return texts
  }
}

class Writer {
  constructor(readonly bytes: number[] = []) {}

  align(size: number): this {
    while (this.bytes.length % size !== 0) this.bytes.push(0)
    return this
  }

  put(type: string, value: Value): this {
    if (Array.isArray(value)) {
      const members = value.reduce((writer, text) => writer.put('s', text), new Writer()).bytes
      this.put('u', members.length).bytes.push(...members)
    } else if (typeof value === 'string') {
      const text = Buffer.from(value)
      if (type === 'g') this.bytes.push(text.length)
      else this.put('u', text.length)
      this.bytes.push(...text, 0)
    } else this.align(4).bytes.push(...new Uint8Array(Uint32Array.of(Number(value)).buffer))
    return this
  }
}

function typesOf(signature: string): string[] {
  return signature.match(/a?./g) ?? []
}

function aligned(offset: number, size: number): number {
  return Math.ceil(offset / size) * size
}
