import type { GenericValidator, PropertyValidators } from 'convex/values'
import { nounFor, withArticle } from './argumentWords'

export type JsonSchema = Record<string, unknown>

export function objectSchema(fields: PropertyValidators, help: Record<string, string | undefined> = {}): JsonSchema {
  const entries = Object.entries(fields)
  const properties = entries.map(([name, field]) => [
    name,
    { ...valueSchema(field), ...(help[name] && { description: help[name] }) },
  ])
  return {
    type: 'object',
    properties: Object.fromEntries(properties),
    required: entries.filter(([, field]) => field.isOptional !== 'optional').map(([name]) => name),
    additionalProperties: false,
  }
}

function valueSchema(validator: GenericValidator): JsonSchema {
  switch (validator.kind) {
    case 'id':
      return { type: 'string', description: `A${withArticle(nounFor(validator.tableName)).slice(1)} id.` }
    case 'string':
    case 'boolean':
    case 'null':
      return { type: validator.kind }
    case 'float64':
      return { type: 'number' }
    case 'literal':
      return { type: typeof validator.value, enum: [validator.value] }
    case 'array':
      return { type: 'array', items: valueSchema(validator.element), description: listHelp(validator.element) }
    case 'object':
      return objectSchema(validator.fields)
    case 'record':
      return { type: 'object', additionalProperties: valueSchema(validator.value) }
    case 'union':
      return unionSchema(validator.members)
    default:
      return {}
  }
}

/** Command lines take a list as JSON, and show nothing of its items. */
function listHelp(element: GenericValidator): string {
  if (element.kind === 'id') return `A JSON list of ${nounFor(element.tableName)} ids.`
  const choices = element.kind === 'union' ? unionSchema(element.members).enum : undefined
  return Array.isArray(choices) ? `A JSON list of any of: ${choices.join(', ')}.` : 'A JSON list.'
}

function unionSchema(members: GenericValidator[]): JsonSchema {
  const values = members.map((member) => (member.kind === 'literal' ? member.value : undefined))
  const isChoice = values.every((value) => typeof value === 'string')
  return isChoice ? { type: 'string', enum: values } : { anyOf: members.map(valueSchema) }
}
