import { isObject, type Json, type JsonObject, kindOf, wrappedBytes } from '../values/json'

const MIB = 1024 * 1024

// The limits of a hosted deployment: what runs here must run there.
export const MAX_VALUE_LEVELS = 64
const MAX_VALUE_BYTES = 16 * MIB
export const MAX_OWN_CODE_MS = 1000
const MAX_DOCUMENT_BYTES = MIB
const MAX_FIELDS = 1024
const MAX_DOCUMENT_LEVELS = 16
const MAX_ELEMENTS = 8192

const PER_FUNCTION = {
  'documents read': 32_000,
  'bytes read': 16 * MIB,
  'index ranges read': 4096,
  'documents written': 16_000,
  'bytes written': 16 * MIB,
  'functions scheduled': 1000,
  'paginated queries': 1,
}

type Measure = keyof typeof PER_FUNCTION

/** What one function has used up. */
export class Budget {
  private readonly used = new Map<Measure, number>()

  constructor(private readonly isLimited: boolean) {}

  spent(measure: Measure): number {
    return this.used.get(measure) ?? 0
  }

  spend(measure: Measure, amount = 1): void {
    const used = (this.used.get(measure) ?? 0) + amount
    this.used.set(measure, used)
    if (this.isLimited && used > PER_FUNCTION[measure]) {
      throw new Error(`Too many ${measure} in a single function execution (limit: ${PER_FUNCTION[measure]}).`)
    }
  }
}

/** Answers the document's size in bytes. */
export function checkDocument(document: JsonObject): number {
  const size = sizeOf(document, MAX_DOCUMENT_LEVELS)
  checkCharacters(document)
  if (size > MAX_DOCUMENT_BYTES) throw new Error(`The document is too large (limit: ${MAX_DOCUMENT_BYTES} bytes).`)
  return size
}

/** Its text is near enough, but for control characters: JSON takes six for one, and terminals print many. */
export function bytesOfStored(json: string): number {
  return json.includes('\\u00') ? sizeOf(JSON.parse(json), MAX_DOCUMENT_LEVELS) : Buffer.byteLength(json)
}

/** For arguments and results, which may nest deeper than documents. */
export function checkValue(what: string, json: string): void {
  // Shorter text can break none of the limits, and most values are that short.
  if (json.length < MAX_FIELDS * 5) return
  if (sizeOf(JSON.parse(json), MAX_VALUE_LEVELS) > MAX_VALUE_BYTES) {
    throw new Error(`${what} too large (limit: ${MAX_VALUE_BYTES} bytes).`)
  }
}

/** For what a function stores or answers. A hosted deployment keeps text as UTF-8, which has no half characters. */
export function checkCharacters(value: Json): void {
  if (typeof value === 'string' && /\p{Surrogate}/u.test(value)) throw new Error('A text holds half a character.')
  if (typeof value === 'object' && value !== null) Object.values(value).forEach(checkCharacters)
}

function sizeOf(value: Json, levelsLeft: number): number {
  if (typeof value === 'string') return Buffer.byteLength(value) + 2
  if (!Array.isArray(value) && !isObject(value)) return kindOf(value) === 'bytes' ? wrappedBytes(value).length + 2 : 9
  if (levelsLeft === 0) throw new Error('The value is nested too deeply.')
  if (Array.isArray(value)) {
    if (value.length > MAX_ELEMENTS) throw new Error(`An array has too many elements (limit: ${MAX_ELEMENTS}).`)
    return value.reduce<number>((size, item) => size + sizeOf(item, levelsLeft - 1), 2)
  }
  const fields = Object.entries(value)
  if (fields.length > MAX_FIELDS) throw new Error(`An object has too many fields (limit: ${MAX_FIELDS}).`)
  return fields.reduce((size, [name, item]) => size + name.length + 1 + sizeOf(item, levelsLeft - 1), 2)
}
