/** Whether two plain values are equal all the way down. Each answer of the room is made of new objects. */
export function sameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const entries = Object.entries(one)
  if (entries.length !== Object.keys(other).length) return false
  return entries.every(([key, value]) => key in other && sameValue(value, Reflect.get(other, key)))
}
