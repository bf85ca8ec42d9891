import { v } from 'convex/values'
import type { ZozuClient } from './zozuClient'

const vPerson = v.object({
  name: v.string(),
  email: v.optional(v.string()),
  signIn: v.optional(v.object({ name: v.string(), expiresAt: v.number() })),
  teams: v.array(v.object({ teamId: v.string(), name: v.string(), role: v.string() })),
})

const vNamed = v.object({ name: v.string() })

const vMember = v.object({
  name: v.string(),
  kind: v.string(),
  team: vNamed,
  addedBy: v.optional(vNamed),
  key: v.optional(vNamed),
  scopes: v.optional(v.array(v.object({ scope: v.string() }))),
  lacksScopes: v.optional(v.array(v.string())),
})

export function whichPerson(client: ZozuClient, signal?: AbortSignal) {
  return client.ask('people.me', {}, vPerson, signal)
}

export function whichMember(client: ZozuClient, signal?: AbortSignal) {
  return client.ask('members.me', {}, vMember, signal)
}

export type Person = Awaited<ReturnType<typeof whichPerson>>
export type Member = Awaited<ReturnType<typeof whichMember>>

export function nameAndAddress({ name, email }: { name: string; email?: string }): string {
  return email ? `${name} (${email})` : name
}

export function memberInTeam({ name, kind, team, addedBy }: Member): string {
  return `${name}, ${kind === 'agent' ? 'an agent' : 'a member'} in ${team.name}${addedBy ? `, added by ${addedBy.name}` : ''}`
}
