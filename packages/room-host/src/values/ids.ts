import { randomFillSync } from 'node:crypto'

// Mention tokens take only lower-case letters and digits.
const DIGITS = '0123456789abcdefghjkmnpqrstvwxyz'
const RANDOM_DIGITS = 26
const CHECK_DIGITS = 3
const ID_SHAPE = /^[0-9a-hjkmnp-tv-z]{31}$/

export const MAX_TABLE_NUMBER = 32 * 32 - 1

const random = Buffer.alloc(RANDOM_DIGITS * 256)
let randomUsed = random.length

/** Two digits of the table's number, 130 random bits, and check digits that tell an id from a mistyped one. */
export function newId(tableNumber: number): string {
  if (randomUsed === random.length) {
    randomFillSync(random)
    randomUsed = 0
  }
  let body = digitsOf(tableNumber, 2)
  for (let count = 0; count < RANDOM_DIGITS; count++) body += DIGITS.charAt(random.readUInt8(randomUsed++) % 32)
  return body + checkDigits(body)
}

export function tableNumberOf(id: string): number | undefined {
  if (!ID_SHAPE.test(id) || !id.endsWith(checkDigits(id.slice(0, -CHECK_DIGITS)))) return undefined
  return DIGITS.indexOf(id.charAt(0)) * 32 + DIGITS.indexOf(id.charAt(1))
}

function checkDigits(body: string): string {
  let sum = 1
  for (let at = 0; at < body.length; at++) sum = (sum * 131 + body.charCodeAt(at)) % 32_749
  return digitsOf(sum, CHECK_DIGITS)
}

function digitsOf(value: number, count: number): string {
  let digits = ''
  for (let place = count - 1; place >= 0; place--) digits += DIGITS.charAt((value >> (5 * place)) % 32)
  return digits
}
