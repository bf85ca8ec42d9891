// @vitest-environment jsdom
import { act, renderHook, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { InTeam, makeTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { useAct, useActOnce, useSession, useSoftZozuQueries } from '.'

const room = withTeam()

async function inTeam<Result>(useHook: () => Result) {
  const { result } = renderHook(useHook, { wrapper: InTeam })
  await waitFor(() => expect(result.current).not.toBeNull(), PATIENCE)
  return result
}

it("gives a refused soft query its fallback, and the others the open team's answers", async () => {
  const { teamId: strangersTeamId } = await makeTeam(room.host, ['Ben'])
  const result = await inTeam(() => useSoftZozuQueries(api.members.me, [{}, { teamId: strangersTeamId }], 'failed'))
  await waitFor(() => expect(result.current).toMatchObject([{ team: { name: 'Tidewater' } }, 'failed']), PATIENCE)
})

it("shows a refused action's sentence and resolves to nothing", async () => {
  const result = await inTeam(() => ({ create: useAct(api.invites.create) }))
  const answer = await act(() => result.current.create({ email: 'nobody', role: 'member', sendEmail: false }))
  expect(answer).toBeUndefined()
  expect((await screen.findByRole('alert')).textContent).toBe('Enter a valid email address.')
})

it('sends once while a call runs, and shows its optimistic update at once', async () => {
  const result = await inTeam(() => ({
    status: useSession().members[0]?.status,
    once: useActOnce(api.members.setStatus, {
      success: 'Saved',
      optimisticUpdate(store, { teamId, text }) {
        const members = store.getQuery(api.teams.members, { teamId }) ?? []
        const changed = members.map((member) => ({ ...member, status: `${text}…` }))
        store.setQuery(api.teams.members, { teamId }, changed)
      },
    }),
  }))
  const [setStatus] = result.current.once
  let answers: Promise<unknown>[] = []
  act(() => {
    answers = [setStatus({ text: 'one' }), setStatus({ text: 'two' })]
  })
  expect(result.current).toMatchObject({ status: 'one…', once: [expect.anything(), true] })
  expect(await act(() => Promise.all(answers))).toEqual([true, undefined])
  await waitFor(
    () => expect(result.current).toMatchObject({ status: 'one', once: [expect.anything(), false] }),
    PATIENCE,
  )
  await screen.findByText('Saved')
})
