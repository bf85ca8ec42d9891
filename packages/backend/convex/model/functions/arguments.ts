import { isRecord } from '@varlo/protocol/isRecord'
import { paginationOptsValidator } from 'convex/server'
import type { GenericValidator, PropertyValidators } from 'convex/values'
import type { TableNames } from '../../_generated/dataModel'
import type { DatabaseReader } from '../../_generated/server'
import { describeValue, nounFor, whereIdsAre } from './argumentWords'
import { requireWithinLimits } from './limits'
import { type RefusalCode, refuse } from './refuse'

const MOST_PER_PAGE = { numItems: 1_000, maximumRowsRead: 32_000, maximumBytesRead: 16_000_000 }

type Mismatch = { code: RefusalCode; message: string }

/** Checked here, not by Convex: its failure is no refusal, and calls over HTTP never pass its check. */
export function checkArguments(db: DatabaseReader, fields: PropertyValidators, args: Record<string, unknown>): void {
  requireWithinLimits(args)
  const mismatch = fieldsMismatch(db, fields, args, '')
  if (mismatch) refuse(mismatch.code, mismatch.message)
}

function fieldsMismatch(
  db: DatabaseReader,
  fields: PropertyValidators,
  record: Record<string, unknown>,
  prefix: string,
): Mismatch | undefined {
  const stranger = Object.keys(record).find((name) => !Object.hasOwn(fields, name))
  if (stranger !== undefined) {
    const known = Object.keys(fields).join(', ')
    return invalid(`There's no argument ${prefix}${stranger}. ${known ? `Pass: ${known}.` : 'Pass none.'}`)
  }
  return firstMismatch(Object.entries(fields), ([name, field]) => {
    if (record[name] !== undefined) return valueMismatch(db, field, record[name], prefix + name)
    return field.isOptional === 'optional' ? undefined : invalid(`Pass ${prefix}${name}: ${describeValue(field)}.`)
  })
}

function valueMismatch(
  db: DatabaseReader,
  validator: GenericValidator,
  value: unknown,
  path: string,
): Mismatch | undefined {
  if (!hasType(validator, value)) return invalid(`Pass ${path} as ${describeValue(validator)}.`)
  if (validator.kind === 'id' && !isIdOf(db, validator.tableName, String(value))) {
    const { tableName: table } = validator
    const message = `There's no ${nounFor(table)} with that ${/\W/.test(path) ? 'id' : path}.${whereIdsAre(table)}`
    return { code: 'not_found', message }
  }
  if (validator.kind === 'union') {
    const fitting = validator.members.filter((member) => hasType(member, value))
    const mismatches = fitting.map((member) => valueMismatch(db, member, value, path))
    return mismatches.includes(undefined) ? undefined : mismatches[0]
  }
  if (validator.kind === 'array' && Array.isArray(value)) {
    return firstMismatch(value, (item, index) => valueMismatch(db, validator.element, item, `${path}[${index}]`))
  }
  if (validator.kind === 'object' && isRecord(value)) {
    const isPaging = validator.fields.numItems === paginationOptsValidator.fields.numItems
    return fieldsMismatch(db, validator.fields, value, `${path}.`) ?? (isPaging ? pageMismatch(value, path) : undefined)
  }
  if (validator.kind === 'record' && isRecord(value)) {
    return firstMismatch(
      Object.entries(value),
      ([key, item]) =>
        valueMismatch(db, validator.key, key, path) ?? valueMismatch(db, validator.value, item, `${path}.${key}`),
    )
  }
}

function pageMismatch(options: Record<string, unknown>, path: string): Mismatch | undefined {
  for (const [name, most] of Object.entries(MOST_PER_PAGE)) {
    const size = Number(options[name] ?? 1)
    if (Number.isInteger(size) && size >= 1 && size <= most) continue
    return invalid(`Pass ${path}.${name} as a whole number from 1 to ${most}.`)
  }
}

function isIdOf(db: DatabaseReader, table: string, text: string): boolean {
  return (
    (table === '_storage' ? db.system.normalizeId(table, text) : db.normalizeId(table as TableNames, text)) !== null
  )
}

function hasType(validator: GenericValidator, value: unknown): boolean {
  switch (validator.kind) {
    case 'any':
      return true
    case 'id':
    case 'string':
      return typeof value === 'string'
    case 'float64':
      return Number.isFinite(value)
    case 'boolean':
      return typeof value === 'boolean'
    case 'null':
      return value === null
    case 'literal':
      return value === validator.value
    case 'array':
      return Array.isArray(value)
    case 'object':
    case 'record':
      return isRecord(value)
    case 'union':
      return validator.members.some((member) => hasType(member, value))
    default:
      // Bytes and 64-bit integers can't be written in JSON, so no room function takes them.
      return false
  }
}

function firstMismatch<Item>(items: Item[], check: (item: Item, index: number) => Mismatch | undefined) {
  for (const [index, item] of items.entries()) {
    const mismatch = check(item, index)
    if (mismatch) return mismatch
  }
}

function invalid(message: string): Mismatch {
  return { code: 'invalid', message }
}
