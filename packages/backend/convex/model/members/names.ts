import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { firstName } from '../../lib/machineRules'
import { isSameName, meansEveryone } from '../../lib/plainNames'
import { refuse } from '../functions/refuse'
import { agentMembersOf, membersOf } from './members'

/** For an agent, or a machine of the team: nobody must take its words for a person's. */
export async function requireFreeName(
  ctx: QueryCtx,
  { teamId, name, bearer }: { teamId: Id<'teams'>; name: string; bearer: 'agent' | 'machine' },
): Promise<void> {
  if (meansEveryone(name)) refuse('invalid', `"@everyone" calls the whole team. Give the ${bearer} another name.`)
  const people = (await membersOf(ctx, teamId)).filter(({ kind }) => kind === 'person')
  // Runs bear the first name of their person, or the name of the team's machine that shares them.
  const taken = people.flatMap((person) => [person.name, ...(bearer === 'machine' ? [firstName(person.name)] : [])])
  if (taken.some((other) => isSameName(other, name))) {
    refuse('conflict', `A person in this team is called ${name}. Give the ${bearer} another name.`)
  }
}

/** A person keeps their name wherever they come. An agent that had it is told apart from then on. */
export async function claimName(ctx: MutationCtx, teamId: Id<'teams'>, personName: string): Promise<void> {
  for (const { _id, name } of await agentMembersOf(ctx, teamId)) {
    if (isSameName(name, personName)) await ctx.db.patch(_id, { name: `${name} (agent)` })
  }
}
