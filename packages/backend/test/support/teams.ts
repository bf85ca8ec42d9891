import type { Person, TestCaller } from '@varlo/room-host/testing'
import { api } from '../../convex/_generated/api'
import type { Id } from '../../convex/_generated/dataModel'

type Caller = Pick<TestCaller, 'query' | 'mutation'>

/** A room in memory, or anything else that can call as a person. */
export interface SignsIn<AnyCaller extends Caller> {
  as(person: Person): AnyCaller | Promise<AnyCaller>
}

/** Their calls need no `teamId` as long as they are in one team only. */
export type TestMember<AnyCaller extends Caller = TestCaller> = AnyCaller & Person & { memberId: Id<'members'> }

export type TestTeam<Name extends string, AnyCaller extends Caller = TestCaller> = { teamId: Id<'teams'> } & Record<
  Lowercase<Name>,
  TestMember<AnyCaller>
>

/** `const { teamId, ana, ben } = await makeTeam(room, ['Ana', 'Ben'])`: the first is its admin. */
export async function makeTeam<Name extends string, AnyCaller extends Caller>(
  room: SignsIn<AnyCaller>,
  [founder, ...others]: [Name, ...Name[]],
  name = 'Tidewater',
): Promise<TestTeam<Name, AnyCaller>> {
  const admin = await signUp(room, founder)
  const teamId = await admin.mutation(api.teams.create, { name })
  const people = [admin]
  for (const other of others) {
    const person = await signUp(room, other)
    const invite = { teamId, email: person.email, role: 'member', sendEmail: false } as const
    const { token } = await admin.mutation(api.invites.create, invite)
    await person.mutation(api.invites.accept, { token })
    people.push(person)
  }
  const members = await admin.query(api.teams.members, { teamId })
  const entries = people.map((person, index) => [
    person.name.toLowerCase(),
    Object.assign(person, { memberId: members[index]?.memberId }),
  ])
  return { teamId, ...Object.fromEntries(entries) }
}

/** A person with an account and no team. */
export async function signUp<AnyCaller extends Caller>(room: SignsIn<AnyCaller>, name: string) {
  const person = personCalled(name)
  const caller = await room.as(person)
  await caller.mutation(api.people.ensure, {})
  return Object.assign(caller, person)
}

export function personCalled(name: string): Person {
  return { name, email: `${name.toLowerCase().replaceAll(' ', '.')}@example.com` }
}
