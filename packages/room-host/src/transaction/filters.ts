/*
 * Decides whether one document passes a serialized filter, by walking the expression from the
 * outside in. Logical operators demand true or false from their operands, comparisons work on the
 * key strings of both sides, and arithmetic turns JSON into numbers and its result back into JSON.
 * Wrong types throw and don't count as false.
 */
import { convexToJson, jsonToConvex } from 'convex/values'
import { type Document, fieldAt, type Json } from '../values/json'
import { keyOf } from '../values/keys'

/** One operator with its operands, as `filter` serializes it. */
export type Expression =
  | { $literal: Json }
  | { $field: string }
  | { $not: Expression }
  | { $neg: Expression }
  | { $and: Expression[] }
  | { $or: Expression[] }
  | { [operator in Binary]?: [Expression, Expression] }

type Binary = keyof typeof COMPARISONS | keyof typeof ARITHMETIC

/**
 * The operands are keys from `keyOf`, not the values, so plain string comparison serves values of
 * every type.
 */
const COMPARISONS = {
  $eq: (left: string, right: string) => left === right,
  $neq: (left: string, right: string) => left !== right,
  $lt: (left: string, right: string) => left < right,
  $lte: (left: string, right: string) => left <= right,
  $gt: (left: string, right: string) => left > right,
  $gte: (left: string, right: string) => left >= right,
}

/**
 * The two versions differ in more than type: 7 / 2 gives 3.5 as floats but 3 as integers, and
 * dividing by zero gives Infinity or NaN as floats but throws as integers.
 */
const ARITHMETIC = {
  $add: { floats: (a: number, b: number) => a + b, integers: (a: bigint, b: bigint) => a + b },
  $sub: { floats: (a: number, b: number) => a - b, integers: (a: bigint, b: bigint) => a - b },
  $mul: { floats: (a: number, b: number) => a * b, integers: (a: bigint, b: bigint) => a * b },
  $div: { floats: (a: number, b: number) => a / b, integers: (a: bigint, b: bigint) => a / b },
  $mod: { floats: (a: number, b: number) => a % b, integers: (a: bigint, b: bigint) => a % b },
}

export function passes(expression: Expression, document: Document): boolean {
  const value = evaluate(expression, document)
  // A bare field as the filter throws here when the document lacks it, since undefined is not
  // false.
  if (typeof value !== 'boolean') throw new Error('A filter must give true or false.')
  return value
}

function evaluate(expression: Expression, document: Document): Json | undefined {
  if ('$literal' in expression) return expression.$literal
  if ('$field' in expression) return fieldAt(document, expression.$field)
  if ('$not' in expression) return !passes(expression.$not, document)
  // Stops at the first false, so a later operand that would throw isn't reached. An empty list
  // passes here, and fails for `$or`.
  if ('$and' in expression) return expression.$and.every((one) => passes(one, document))
  if ('$or' in expression) return expression.$or.some((one) => passes(one, document))
  if ('$neg' in expression) return convexToJson(-numeric(evaluate(expression.$neg, document)))
  // What is left has two operands under its one key. An empty object gets the name '' and ends at
  // the error below.
  const [operator = '', operands = []] = Object.entries(expression)[0] ?? []
  const [left, right] = operands.map((operand) => evaluate(operand, document))
  // A missing field is compared as undefined's key, whereas arithmetic refuses it.
  if (isOneOf(COMPARISONS, operator)) return COMPARISONS[operator](keyOf(left), keyOf(right))
  if (isOneOf(ARITHMETIC, operator)) return calculate(operator, numeric(left), numeric(right))
  throw new Error(`Filters have no operator ${operator}.`)
}

function calculate(operator: keyof typeof ARITHMETIC, left: number | bigint, right: number | bigint): Json {
  const { floats, integers } = ARITHMETIC[operator]
  if (typeof left === 'number' && typeof right === 'number') return convexToJson(floats(left, right))
  if (typeof left === 'bigint' && typeof right === 'bigint') return convexToJson(integers(left, right))
  throw new Error("A filter can't calculate with a float and an integer together.")
}

/**
 * Integers arrive in an encoded JSON form, which `jsonToConvex` turns into a bigint. A missing
 * field becomes null and so throws.
 */
function numeric(json: Json | undefined): number | bigint {
  const value = jsonToConvex(json ?? null)
  if (typeof value === 'number' || typeof value === 'bigint') return value
  throw new Error('A filter can only calculate with numbers.')
}

function isOneOf<Table extends object>(table: Table, name: PropertyKey): name is keyof Table {
  // Looks at own properties only, so a name such as `toString` isn't taken for an operator.
  return Object.hasOwn(table, name)
}
