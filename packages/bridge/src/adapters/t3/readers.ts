import { isRecord } from '@varlo/protocol'

// T3 Code grows without us, and one wrongly typed field passed on to the room would lose the message. So these never
// fail: what isn't of the expected type reads as absent.

type Reader<Value> = (value: unknown) => Value
type Fields = Record<string, Reader<unknown>>
type Read<Shape extends Fields> = { [Name in keyof Shape]: ReturnType<Shape[Name]> }

export const anything = (value: unknown) => value ?? undefined
export const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
export const number = (value: unknown) => (typeof value === 'number' ? value : undefined)
export const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined)

export function list<Entry>(read: Reader<Entry | undefined>): Reader<Entry[]> {
  return (value) => (Array.isArray(value) ? value.map(read).filter((entry) => entry !== undefined) : [])
}

/** For a list or record whose absence says something else than an empty one. */
export function optional<Value>(read: Reader<Value>): Reader<Value | undefined> {
  return (value) => (typeof value === 'object' && value !== null ? read(value) : undefined)
}

export function record<Shape extends Fields>(shape: Shape): Reader<Read<Shape>> {
  const readers = Object.entries(shape)
  return (value) => {
    const fields = isRecord(value) ? value : {}
    return Object.fromEntries(readers.map(([name, read]) => [name, read(fields[name])])) as Read<Shape>
  }
}

/** A record that is of no use without its id. */
export function withId<Shape extends Fields>(shape: Shape): Reader<(Read<Shape> & { id: string }) | undefined> {
  const read = record(shape)
  return (value) => (isRecord(value) && typeof value.id === 'string' ? { ...read(value), id: value.id } : undefined)
}
