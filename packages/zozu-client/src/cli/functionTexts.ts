import { inputProperties, type PropertySchema, requiredProperties, type ZozuFunction } from '../client/catalogue'
import { textChoices } from './functionArguments'

/** The scopes that an agent's key lacks, and who can add them. */
export interface Lacks {
  scopes: Set<string>
  addedBy?: string
}

const MAX_LISTED_CHOICES = 6
const MAX_SUMMARY_CHARS = 140

/** What a module's list shows after a function's name: `channelId=ID [view=mine|team] [+4 more]`. */
export function argumentsHint(fn: ZozuFunction): string {
  const required = requiredProperties(fn)
  const pieces: string[] = []
  let unlisted = 0
  for (const [name, schema] of inputProperties(fn)) {
    if (name === 'teamId') continue
    const choices = schema.enum && schema.enum.length <= MAX_LISTED_CHOICES ? schema.enum.join('|') : undefined
    if (required.includes(name)) pieces.push(`${name}=${choices ?? (name.endsWith('Id') ? 'ID' : '…')}`)
    else if (choices !== undefined) pieces.push(`[${name}=${choices}]`)
    else unlisted++
  }
  return [...pieces, ...(unlisted > 0 ? [`[+${unlisted} more]`] : [])].join(' ')
}

export function functionSummary({ scope, description }: ZozuFunction, lacks: Lacks): string {
  return `${lacks.scopes.has(scope) ? `[your key lacks ${scope}] ` : ''}${firstSentence(description)}`
}

export function functionDescription({ realm, scope, description }: ZozuFunction, lacks: Lacks): string {
  if (realm === 'account') return `${description} (account: for a person signed in with varlo login, in no team)`
  if (realm === 'pair') {
    return `${description} (Pairs: for a person signed in with varlo login, or an agent key with the pairs.join scope)`
  }
  const remedy = lacks.addedBy ? `, and ${lacks.addedBy}, who added you, can add it` : ''
  return `${description} (scope: ${scope}${lacks.scopes.has(scope) ? `; your key lacks it${remedy}` : ''})`
}

export function flagHelp(schema: PropertySchema, isRequired: boolean): string {
  const choices = textChoices(schema)
  return [isRequired && '(required)', schema.description, choices && `One of: ${choices.join(', ')}.`]
    .filter(Boolean)
    .join(' ')
}

export function kebab(name: string): string {
  return name.replace(/([a-z0-9])([A-Z])/g, '$1-$2').toLowerCase()
}

export function firstSentence(text: string): string {
  const sentence = (/^.+?[.!?](?=\s|$)/s.exec(text)?.[0] ?? text).replace(/\s+/g, ' ').trim()
  if (sentence.length <= MAX_SUMMARY_CHARS) return sentence
  return `${sentence.slice(0, MAX_SUMMARY_CHARS - 1).replace(/\s\S*$/, '')}…`
}

export function renderFunctions(functions: ZozuFunction[]): string {
  const columns = (['name', 'kind', 'scope'] as const).map((field) => {
    const width = Math.max(...functions.map((fn) => fn[field].length))
    return (fn: ZozuFunction) => fn[field].padEnd(width)
  })
  return functions.map((fn) => `${[...columns.map((cell) => cell(fn)), fn.description].join('  ')}\n`).join('')
}
