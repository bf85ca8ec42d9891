import { type GenericValidator, type Infer, type PropertyValidators, v } from 'convex/values'
import { isRecord } from './isRecord'

// Shapes are Convex validators, so that the room's tables and arguments are built from the very same ones.

export const PROTOCOL_VERSION = 1

export function oneOf<const Word extends string>(...words: Word[]) {
  return v.union(...words.map((word) => v.literal(word)))
}

export function message<const Type extends string, Fields extends PropertyValidators>(type: Type, fields: Fields) {
  return v.object({ v: v.literal(PROTOCOL_VERSION), type: v.literal(type), ...fields })
}

/** The room's way of reading: exactly the listed fields, and only well-formed texts. */
export function fits<Shape extends GenericValidator>(shape: Shape, value: unknown): value is Infer<Shape> {
  return matches(shape, value, true)
}

/** The bridge's way of reading: fields that it doesn't know are passed over. */
export function fitsLoosely<Shape extends GenericValidator>(shape: Shape, value: unknown): value is Infer<Shape> {
  return matches(shape, value, false)
}

const LONE_SURROGATE = /\p{Surrogate}/u

function matches(shape: GenericValidator, value: unknown, isStrict: boolean): boolean {
  switch (shape.kind) {
    case 'string':
      return typeof value === 'string' && !(isStrict && LONE_SURROGATE.test(value))
    case 'float64':
      return typeof value === 'number'
    case 'boolean':
      return typeof value === 'boolean'
    case 'null':
      return value === null
    case 'any':
      return true
    case 'literal':
      return value === shape.value
    case 'array':
      return Array.isArray(value) && value.every((entry) => matches(shape.element, entry, isStrict))
    case 'record':
      return isRecord(value) && Object.values(value).every((entry) => matches(shape.value, entry, isStrict))
    case 'union':
      return shape.members.some((member: GenericValidator) => matches(member, value, isStrict))
    case 'object':
      return isRecord(value) && matchesFields(shape.fields, value, isStrict)
    default:
      throw new Error(`A shape can't hold a value of the kind ${shape.kind}.`)
  }
}

function matchesFields(fields: Record<string, GenericValidator>, value: Record<string, unknown>, isStrict: boolean) {
  for (const [name, field] of Object.entries(fields)) {
    const entry = value[name]
    if (entry === undefined ? field.isOptional !== 'optional' : !matches(field, entry, isStrict)) return false
  }
  return !isStrict || Object.keys(value).every((name) => Object.hasOwn(fields, name))
}
