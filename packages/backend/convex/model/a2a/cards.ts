import { fieldsOf, recordsOf, textOf } from '@varlo/protocol/foreignValues'
import type { CardReading } from './tables'

const CARD_PATH = '/.well-known/agent-card.json'
const NAME_LENGTH = 100
const MAX_SKILLS = 40
const MAX_SCHEMES = 10

// Version 1.0 names a scheme by its member, 0.3 by its `type`.
const SCHEME_KINDS = [
  ['apiKeySecurityScheme', 'apiKey', 'API key'],
  ['httpAuthSecurityScheme', 'http', 'HTTP authentication'],
  ['oauth2SecurityScheme', 'oauth2', 'OAuth 2'],
  ['openIdConnectSecurityScheme', 'openIdConnect', 'OpenID Connect'],
  ['mtlsSecurityScheme', 'mutualTLS', 'a client certificate'],
] as const

type Fields = Record<string, unknown>

/** Where the card of a gateway at this address may be, in the order to try. */
export function cardAddresses(address: string): string[] {
  const { origin, pathname, search } = new URL(address)
  const first = pathname.endsWith('.json') ? address : origin + pathname.replace(/\/+$/, '') + CARD_PATH + search
  return [...new Set([first, origin + CARD_PATH])]
}

/** The card, or a sentence on why it is none. */
export function readCard(value: unknown): CardReading | string {
  const fields = fieldsOf(value)
  const name = textOf(fields.name, NAME_LENGTH)
  if (!name) return "What the address answers isn't an Agent Card."
  const endpoint = jsonRpcEndpoint(fields)
  const endpointUrl = textOf(endpoint?.url, 4_000)
  if (!endpoint || !endpointUrl) return 'The Agent Card names no JSON-RPC endpoint.'
  const required = recordsOf(fields.securityRequirements ?? fields.security).map((requirement) =>
    Object.keys(fieldsOf(fields.securityRequirements ? requirement.schemes : requirement)),
  )
  const schemes = [...new Set(required.flat())].slice(0, MAX_SCHEMES)
  const card = {
    name,
    description: textOf(fields.description, 1_000),
    streaming: fieldsOf(fields.capabilities).streaming === true,
    skills: recordsOf(fields.skills).slice(0, MAX_SKILLS).map(readSkill),
    // An empty requirement lets in whoever brings nothing.
    needsCredential: required.length > 0 && required.every((names) => names.length > 0),
    security: schemes.flatMap((scheme) => readScheme(fieldsOf(fieldsOf(fields.securitySchemes)[scheme]))),
  }
  return { card, endpointUrl, tenant: textOf(endpoint.tenant, 200), declared: isOld(endpoint) ? '0.3' : '1.0' }
}

function jsonRpcEndpoint(card: Fields): Fields | undefined {
  const listed = recordsOf(card.supportedInterfaces).filter(({ protocolBinding }) => protocolBinding === 'JSONRPC')
  if (listed.length > 0) return listed.find((endpoint) => !isOld(endpoint)) ?? listed[0]
  const offered = [{ url: card.url, transport: card.preferredTransport }, ...recordsOf(card.additionalInterfaces)]
  const old = offered.find(({ transport = 'JSONRPC' }) => transport === 'JSONRPC')
  return old && { url: old.url, protocolVersion: '0.3' }
}

function isOld({ protocolVersion }: Fields): boolean {
  return typeof protocolVersion === 'string' && protocolVersion.startsWith('0.')
}

function readSkill(skill: Fields, index: number) {
  const id = textOf(skill.id, NAME_LENGTH) ?? String(index + 1)
  return { id, name: textOf(skill.name, NAME_LENGTH) ?? id }
}

function readScheme(fields: Fields) {
  // The published server sends its own form of a scheme, with the member's name in `$case`.
  const { $case, value } = fieldsOf(fields.scheme)
  const scheme = typeof $case === 'string' ? { [$case]: value } : fields
  return SCHEME_KINDS.filter(([member, type]) => scheme[member] || scheme.type === type).map(([member, , kind]) => {
    const details = fieldsOf(scheme[member] ?? scheme)
    return { kind, detail: textOf(details.name ?? details.scheme, NAME_LENGTH) }
  })
}
