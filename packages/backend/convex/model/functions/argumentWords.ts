import type { GenericValidator } from 'convex/values'

const TYPE_WORDS: Partial<Record<GenericValidator['kind'], string>> = {
  string: 'a text',
  float64: 'a number',
  boolean: 'true or false',
  null: 'null',
  array: 'a list',
  object: 'an object',
  record: 'an object',
}

/** What gives the ids that callers most often guess from a name. */
const LISTED_BY: Record<string, string> = {
  channels: 'channels.list',
  members: 'teams.members',
  machines: 'machines.list',
  tasks: 'tasks.board',
}

export function describeValue(validator: GenericValidator): string {
  if (validator.kind === 'id') return `the id of ${withArticle(nounFor(validator.tableName))}`
  if (validator.kind === 'literal') return JSON.stringify(validator.value)
  if (validator.kind === 'union') return [...new Set(validator.members.map(describeValue))].join(' or ')
  return TYPE_WORDS[validator.kind] ?? 'a value'
}

export function whereIdsAre(table: string): string {
  const fn = LISTED_BY[table]
  return fn ? ` Get ids from ${fn}.` : ''
}

/** "signIns" holds sign ins, and one row of it is a "sign in". */
export function nounFor(table: string): string {
  if (table === '_storage') return 'stored file'
  return table.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`).replace(/s$/, '')
}

export function withArticle(noun: string): string {
  return `${/^[aeiou]/.test(noun) ? 'an' : 'a'} ${noun}`
}
