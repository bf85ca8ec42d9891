import { isObject, type Json, kindOf } from './json'
import { keyOf } from './keys'

type Field = { fieldType: Validator; optional: boolean }

/** A validator of `convex/values` as schemas and functions export it. */
export type Validator =
  | { type: 'null' | 'number' | 'bigint' | 'boolean' | 'string' | 'bytes' | 'any' }
  | { type: 'literal'; value: Json }
  | { type: 'id'; tableName: string }
  | { type: 'array'; value: Validator }
  | { type: 'record'; keys: Validator; values: Field }
  | { type: 'object'; value: Record<string, Field> }
  | { type: 'union'; value: Validator[] }

export type TableNameOf = (id: string) => string | undefined

type Mismatch = { path: string; problem: string }

/** Says where the value departs from the validator. It never repeats the value, which may be a secret. */
export function describeMismatch(validator: Validator, value: Json, tableNameOf: TableNameOf): string | undefined {
  const mismatch = findMismatch(validator, value, tableNameOf)
  return mismatch && `${mismatch.path ? `\`${mismatch.path.slice(1)}\`` : 'The value'} ${mismatch.problem}.`
}

function findMismatch(validator: Validator, value: Json, tableNameOf: TableNameOf): Mismatch | undefined {
  switch (validator.type) {
    case 'any':
      return undefined
    case 'literal':
      return value === validator.value || (typeof value === 'object' && keyOf(value) === keyOf(validator.value))
        ? undefined
        : mustBe(validator)
    case 'id':
      return typeof value === 'string' && tableNameOf(value) === validator.tableName ? undefined : mustBe(validator)
    case 'array':
      if (!Array.isArray(value)) return mustBe(validator)
      return firstInside(value.entries(), (_index, item) => findMismatch(validator.value, item, tableNameOf))
    case 'record':
      if (!isObject(value)) return mustBe(validator)
      return firstInside(
        Object.entries(value),
        (name, item) =>
          findMismatch(validator.keys, name, tableNameOf) ??
          findMismatch(validator.values.fieldType, item, tableNameOf),
      )
    case 'object':
      return isObject(value) ? findFieldMismatch(validator.value, value, tableNameOf) : mustBe(validator)
    case 'union':
      return validator.value.some((one) => !findMismatch(one, value, tableNameOf)) ? undefined : mustBe(validator)
    default:
      return kindOf(value) === validator.type ? undefined : mustBe(validator)
  }
}

function findFieldMismatch(
  fields: Record<string, Field>,
  value: Record<string, Json>,
  tableNameOf: TableNameOf,
): Mismatch | undefined {
  for (const name in fields) {
    if (!fields[name]?.optional && !Object.hasOwn(value, name)) return { path: `.${name}`, problem: 'is missing' }
  }
  return firstInside(Object.entries(value), (name, item) => {
    const field = Object.hasOwn(fields, name) ? fields[name] : undefined
    return field ? findMismatch(field.fieldType, item, tableNameOf) : { path: '', problem: 'is not a known field' }
  })
}

function firstInside<Name extends string | number>(
  entries: Iterable<[Name, Json]>,
  check: (name: Name, item: Json) => Mismatch | undefined,
): Mismatch | undefined {
  for (const [name, item] of entries) {
    const mismatch = check(name, item)
    if (mismatch) return { path: `.${name}${mismatch.path}`, problem: mismatch.problem }
  }
  return undefined
}

function mustBe(validator: Validator): Mismatch {
  return { path: '', problem: `must be ${describe(validator)}` }
}

function describe(validator: Validator): string {
  if (validator.type === 'literal') return JSON.stringify(validator.value)
  if (validator.type === 'id') return `an id of ${validator.tableName}`
  if (validator.type === 'union') return validator.value.map(describe).join(' or ')
  if (validator.type === 'object') return `an object {${Object.keys(validator.value).join(', ')}}`
  return `of type ${validator.type}`
}
