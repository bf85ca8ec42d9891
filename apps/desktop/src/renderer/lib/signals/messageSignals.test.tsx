// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { type MessageNotices, useAddressedNotices } from './messageSignals'

const { personCalled, signUp } = await import('@varlo/backend/testing')
const room = withTeam()

it('tells of a backlog at once, by its newest ten', async () => {
  const { teamId } = room.team
  const ana = room.host.as(personCalled('Ana'))
  const ben = await signUp(room.host, 'Ben')
  const { token } = await ana.mutation(api.invites.create, {
    teamId,
    email: ben.email,
    role: 'member',
    sendEmail: false,
  })
  await ben.mutation(api.invites.accept, { token })
  const memberIds = (await ben.query(api.teams.members, {})).map(({ memberId }) => memberId)
  const { channelId } = await ben.mutation(api.channels.openDirect, { memberIds: memberIds.slice(0, 1) })
  await ben.mutation(api.messages.post, { channelId, body: 'Before the window opened' })

  const told: MessageNotices[] = []
  const watch = () => ({ isHere: false, sounds: true, banners: true })
  const listen = () => useAddressedNotices(watch, (notices) => told.push(notices))
  renderHook(listen, { wrapper: InTeam })
  await waitFor(() => expect(told).not.toEqual([]), PATIENCE)

  const bodies = Array.from({ length: 120 }, (_, index) => `Number ${index}`)
  // The page draws nothing until this is over, as if the computer slept.
  await act(async () => {
    for (const body of bodies) await ben.mutation(api.messages.post, { channelId, body })
  })
  const heard = () => told.filter(({ cue }) => cue).map(({ banners }) => banners.map(({ text }) => text))
  await waitFor(() => expect(heard()).toEqual([bodies.slice(-10)]), PATIENCE)
})
