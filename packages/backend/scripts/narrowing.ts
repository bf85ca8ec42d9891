import type { Validator } from '@varlo/room-host/values/validators'

type Fields = Extract<Validator, { type: 'object' }>['value']

/** Where a value may be of the earlier shape and not of the present one, and how the present one can admit it too. */
export interface Narrowing {
  path: string
  mend: string
}

/** By their form alone: of two unions that admit the same in different words, the second may count as the narrower. */
export function findNarrowing(before: Validator, now: Validator): Narrowing | undefined {
  if (now.type === 'any') return undefined
  if (before.type === 'union') return firstOf(before.value, (one) => findNarrowing(one, now))
  if (now.type === 'union') {
    if (now.value.some((one) => !findNarrowing(before, one))) return undefined
    const successor = now.value.find((one) => haveSameWords(before, one))
    return successor ? findNarrowing(before, successor) : mustAdmit(before)
  }
  if (before.type === 'object' && now.type === 'object') return findFieldNarrowing(before.value, now.value)
  if (before.type === 'array' && now.type === 'array') return findNarrowing(before.value, now.value)
  if (before.type === 'record' && now.type === 'record') {
    return findNarrowing(before.keys, now.keys) ?? findNarrowing(before.values.fieldType, now.values.fieldType)
  }
  if (before.type === 'literal' && now.type === typeof before.value) return undefined
  if (before.type === 'id' && now.type === 'string') return undefined
  return JSON.stringify(before) === JSON.stringify(now) ? undefined : mustAdmit(before)
}

function findFieldNarrowing(before: Fields, now: Fields): Narrowing | undefined {
  const names = [...new Set([...Object.keys(before), ...Object.keys(now)])]
  return firstOf(names, (name) => {
    const [earlier, present] = [before[name], now[name]]
    const path = `.${name}`
    if (!present) return { path, mend: 'Keep it, as an optional field.' }
    if (!present.optional && (!earlier || earlier.optional)) return { path, mend: 'Make it optional.' }
    const inside = earlier && findNarrowing(earlier.fieldType, present.fieldType)
    return inside && { path: path + inside.path, mend: inside.mend }
  })
}

/** Of a union's records, the ones that stand for the same thing are called the same in their literal fields. */
function haveSameWords(before: Validator, now: Validator): boolean {
  if (before.type !== 'object' || now.type !== 'object') return false
  const words = Object.entries(before.value).filter(([, { fieldType }]) => fieldType.type === 'literal')
  return words.length > 0 && words.every(([name, field]) => JSON.stringify(now.value[name]) === JSON.stringify(field))
}

function mustAdmit(before: Validator): Narrowing {
  const word = before.type === 'literal' ? JSON.stringify(before.value) : `of type ${before.type}`
  return { path: '', mend: `Let it be ${word} too.` }
}

function firstOf<Item>(items: Item[], find: (item: Item) => Narrowing | undefined): Narrowing | undefined {
  for (const item of items) {
    const found = find(item)
    if (found) return found
  }
  return undefined
}
