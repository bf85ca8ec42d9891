import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'
import { accountableFor, findMember, isAdmin, membershipsOf } from '../members/members'
import { teamsOf } from '../teams/teams'
import type { AgentCredential, Credential, PersonCredential } from './credentials'
import { refuse } from './refuse'

/** What a handler finds on its `ctx`, by realm. */
export interface Callers {
  team: { caller: Doc<'members'>; credential: PersonCredential | AgentCredential }
  account: { person: Doc<'people'>; credential: PersonCredential }
  pair: { credential: PersonCredential | AgentCredential }
  run: { joined: Doc<'joinedRuns'> }
}

export type Realm = keyof Callers

export interface Rights {
  /** What an agent's key needs; `none` lets every key in. */
  scope: Scope | 'none'
  /** Narrows a team or Pair function to people, or a team function to admins. */
  only?: 'people' | 'admins'
  /** What an agent is told by a function that is not for agents. */
  toAgents?: string
}

export async function admit(
  ctx: QueryCtx,
  { realm, scope, only, toAgents }: Rights & { realm: Realm },
  credential: Credential,
  teamId: unknown,
): Promise<Callers[Realm]> {
  if (credential.kind === 'runToken') {
    if (realm !== 'run') refuse('forbidden', "A joined run's token calls only the functions of its run.")
    return { joined: credential.joined }
  }
  if (realm === 'run') refuse('forbidden', 'Only a joined run can call this, with its own token.')
  if (credential.kind === 'agentKey' && (realm === 'account' || only === 'people')) {
    refuse('forbidden', toAgents ?? 'Only a person can do this, not an agent.')
  }
  if (realm !== 'team') {
    if (credential.kind !== 'agentKey') return { person: credential.person, credential }
    await requireScope(ctx, credential, 'pairs.join')
    return { credential }
  }
  const caller = await chooseMember(ctx, credential, teamId)
  if (credential.kind === 'agentKey' && scope !== 'none') await requireScope(ctx, credential, scope)
  if (only === 'admins' && !(await isAdmin(ctx, caller))) refuse('forbidden', 'Only admins can do this.')
  return { caller, credential }
}

/** The caller's row in the team that they named, or in their only team. */
export async function chooseMember(
  ctx: QueryCtx,
  credential: PersonCredential | AgentCredential,
  teamId: unknown,
): Promise<Doc<'members'>> {
  if (credential.kind === 'agentKey') {
    if (teamId === undefined || teamId === credential.member.teamId) return credential.member
    return refuse('forbidden', 'This key belongs to another team.')
  }
  if (teamId === undefined) return onlyMembershipOf(ctx, credential.person)
  const id = typeof teamId === 'string' ? ctx.db.normalizeId('teams', teamId) : null
  const member = id && (await findMember(ctx, id, credential.person._id))
  return member ?? refuse('forbidden', "You're not a member of that team.")
}

async function onlyMembershipOf(ctx: QueryCtx, person: Doc<'people'>): Promise<Doc<'members'>> {
  const [member, ...others] = await membershipsOf(ctx, person._id)
  if (others.length > 0) {
    const choices = (await teamsOf(ctx, person._id)).map((team) => `${team.name} (${team.teamId})`).join(', ')
    refuse('invalid', `You're in several teams. Pass teamId, or --team-id on a command line: ${choices}`)
  }
  return member ?? refuse('forbidden', "You're in no team yet. Make one, or accept an invite.")
}

export async function requireScope(ctx: QueryCtx, { key, member }: AgentCredential, scope: Scope): Promise<void> {
  if (key.scopes.includes(scope)) return
  const adder = await accountableFor(ctx, member)
  refuse('forbidden', `This key lacks ${scope}. ${adder.name}, who added you, can add it.`)
}
