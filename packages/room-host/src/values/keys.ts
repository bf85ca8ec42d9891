import { isObject, type Json, kindOf, wrappedBytes } from './json'

/** Sorts after every key, and after whatever can follow a whole value inside a key. */
export const AFTER_ALL = '\xff'
/** Never part of a key, nor of JSON text. */
export const SEPARATOR = '\x03'

const END = '\x01'
const float = Buffer.alloc(8)

/**
 * Text that sorts as the value does in an index. Each character stands for one byte and none is zero, so JavaScript
 * and SQLite agree on the order. No key is the beginning of another: keys joined together sort field by field.
 */
export function keyOf(value: Json | undefined): string {
  if (typeof value === 'string') return `f${escapedBytes(value)}${END}`
  if (typeof value === 'boolean') return value ? 'e1' : 'e0'
  if (Array.isArray(value)) return `h${value.map(keyOf).join('')}${END}`
  if (isObject(value)) {
    const names = Object.keys(value).sort()
    return `i${names.map((name) => keyOf(name) + keyOf(value[name])).join('')}${END}`
  }
  switch (kindOf(value)) {
    case 'null':
      return 'b'
    case 'bigint':
      return `c${(wrappedBytes(value).readBigInt64LE() + 2n ** 63n).toString(16).padStart(16, '0')}`
    case 'number':
      return `d${sortableFloat(typeof value === 'number' ? value : wrappedBytes(value).readDoubleLE())}`
    case 'bytes':
      return `g${wrappedBytes(value).toString('hex')}${END}`
    default:
      return 'a'
  }
}

/** The least text that sorts after this key. */
export function justAfter(key: string): string {
  return key + END
}

function escapedBytes(text: string): string {
  if (/^[\x04-\x7f]*$/.test(text)) return text
  const bytes = Buffer.from(text).toString('latin1')
  return bytes.replace(/[\x00-\x03]/g, (byte) => `\x02${byte.charCodeAt(0)}`)
}

function sortableFloat(value: number): string {
  float.writeDoubleBE(value)
  const high = float.readInt32BE(0)
  const isNegative = high < 0
  float.writeInt32BE(isNegative ? ~high : high | 0x8000_0000, 0)
  if (isNegative) float.writeInt32BE(~float.readInt32BE(4), 4)
  return float.toString('hex')
}
