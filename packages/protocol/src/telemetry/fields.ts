/*
 * Builds new records from old ones, by a list of names to keep or by a change to each value, and
 * writes nothing back to the record passed in.
 */
import { fieldsOf } from '../foreignValues'

export type Fields = Record<string, unknown>

export function onlyFields(value: unknown, names: readonly string[]): Fields {
  return Object.fromEntries(Object.entries(fieldsOf(value)).filter(([name]) => names.includes(name)))
}

/** Every field changed; one that becomes `undefined` is left out. */
export function mapFields(fields: Fields, change: (value: unknown, name: string) => unknown): Fields {
  const entries = Object.entries(fields).map(([name, value]) => [name, change(value, name)])
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}
