import { isRecord } from '@varlo/protocol/isRecord'
import type { JSONValue } from 'convex/values'

/** A value as the `convex` package writes it: integers, bytes and odd floats are objects with one `$` field. */
export type Json = JSONValue
export type JsonObject = { [field: string]: Json }
export type Document = JsonObject & { _id: string; _creationTime: number }

export type Kind = 'undefined' | 'null' | 'bigint' | 'number' | 'boolean' | 'string' | 'bytes' | 'array' | 'object'

export function kindOf(value: Json | undefined): Kind {
  if (value === undefined) return 'undefined'
  if (value === null) return 'null'
  if (typeof value === 'string') return 'string'
  if (typeof value === 'number') return 'number'
  if (typeof value === 'boolean') return 'boolean'
  if (Array.isArray(value)) return 'array'
  if ('$integer' in value) return 'bigint'
  if ('$float' in value) return 'number'
  if ('$bytes' in value) return 'bytes'
  return '$undefined' in value ? 'undefined' : 'object'
}

export function isObject(value: Json | undefined): value is JsonObject {
  return kindOf(value) === 'object'
}

/** The bytes inside an integer, an odd float or a bytes value. */
export function wrappedBytes(value: Json | undefined): Buffer {
  return Buffer.from(isRecord(value) ? String(Object.values(value)[0]) : '', 'base64')
}

export function fieldAt(document: JsonObject, path: string): Json | undefined {
  let value: Json | undefined = document
  for (const name of path.split('.')) value = isObject(value) && Object.hasOwn(value, name) ? value[name] : undefined
  return value
}
