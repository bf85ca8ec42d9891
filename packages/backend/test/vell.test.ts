import { expect, it } from 'vitest'
import { startGateway } from '../../../stand-ins/gateway/testing'
import { api } from '../convex/_generated/api'
import { addAgentWithKey, makeTeam, refusalOf, talkingTeam } from '.'

it("a person's Vell comes with their direct message, is theirs alone, and goes with the agent", async () => {
  const { room, ana, ben, cy } = await talkingTeam()
  const { memberId, call } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read', 'messages.post'])
  const vell = await cy.watch(api.members.vell, {})
  expect(vell.value).toBeNull()
  await cy.mutation(api.members.setVell, { agentMemberId: memberId })
  const { channelId } = await cy.mutation(api.channels.openDirect, { memberIds: [memberId] })
  expect(vell.value).toEqual({ memberId, channelId, name: 'Scout', reach: 'checks_in' })
  expect(await ben.query(api.members.vell, {})).toBeNull()
  expect(await call('members.setVell', { agentMemberId: null })).toMatchObject({ code: 'forbidden' })

  await cy.mutation(api.members.setVell, { agentMemberId: null })
  expect(vell.value).toBeNull()
  await cy.mutation(api.members.setVell, { agentMemberId: memberId })
  await ana.mutation(api.members.remove, { memberId: ben.memberId })
  expect(vell.value).toBeNull()
})

it('only an agent of the team that takes your work can be your Vell', async () => {
  const { room, ben, cy } = await talkingTeam()
  const agentId = await ben.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  await ben.mutation(api.a2a.connect, { agentId, cardUrl: (await startGateway()).url })
  await ben.mutation(api.a2a.update, { agentId, sendWork: 'accountable' })
  const atlas = (await ben.query(api.teams.members, {})).at(-1)?.memberId ?? null
  const stranger = await addAgentWithKey(room, (await makeTeam(room, ['Eve'], 'Kelp')).eve, 'Spy', ['zozu.read'])
  const refusals = []
  for (const agentMemberId of [atlas, ben.memberId, stranger.memberId]) {
    refusals.push(await refusalOf(cy.mutation(api.members.setVell, { agentMemberId })))
  }
  expect(refusals).toEqual(['forbidden', 'invalid', 'not_found'])
})
