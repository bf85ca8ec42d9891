import type { Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { accountableFor, getMember } from '../members/members'
import { findRow, getRow } from '../rows'
import { peopleIn } from './seats'
import type { PairAuthor } from './tables'

/** A Pair as a place, in words that hold for everyone in it: "the Pair of Ana and Bo". */
export async function pairWords(ctx: QueryCtx, pairId: Id<'pairs'>): Promise<string> {
  const people = await Promise.all((await peopleIn(ctx, pairId)).map((seat) => getRow(ctx, seat.personId)))
  const names = people.map(({ name }) => name)
  if (names.length < 2) return 'a Pair'
  return `the Pair of ${names.slice(0, -1).join(', ')} and ${names.at(-1)}`
}

/** The person who answers for a message. For the room's own use: no answer may hold this id. */
export async function authorsPerson(ctx: QueryCtx, { kind, id }: PairAuthor): Promise<Id<'people'> | undefined> {
  const seat = await findRow(ctx, ({ person: 'pairPeople', run: 'pairRuns', agent: 'pairAgents' } as const)[kind], id)
  if (!seat) return undefined
  return 'personId' in seat ? seat.personId : (await accountableFor(ctx, await getMember(ctx, seat.memberId))).personId
}
