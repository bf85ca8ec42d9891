// @vitest-environment jsdom
import { act, cleanup, renderHook, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { makeTeam, personCalled } from '@varlo/backend/testing'
import { startTestHost, type TestHost } from '@varlo/room-host/testing'
import { ConvexProvider } from 'convex/react'
import type { ReactNode } from 'react'
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { ToastProvider } from '../../components/Toasts'
import { ViewBoundary } from '../../components/ViewBoundary'
import type { Team, TeamId } from '../records'
import { ZeroVizizuZuzude } from '../zeroVizizuZuzude'
import { SessionProvider, useAct, useActOnce, useSession, useSoftZozuQueries, useZozuQuery } from '.'

// The room host's bundler refuses to load beside the page's `Uint8Array`, which is not the one that Node makes.
vi.hoisted(() => vi.stubGlobal('Uint8Array', new TextEncoder().encode('').constructor))

const PATIENCE = { timeout: 15_000 }
let host: TestHost
let team: Team | undefined
let strangersTeamId: TeamId
let client: ZeroVizizuZuzude

// Ana is in two teams, so the room refuses every call that doesn't name one.
beforeAll(async () => {
  host = await startTestHost()
  const { ana } = await makeTeam(host, ['Ana'])
  await ana.mutation(api.teams.create, { name: 'Kelp' })
  team = (await ana.query(api.teams.mine, {}))[0]
  strangersTeamId = (await makeTeam(host, ['Ben'])).teamId
  return () => host.stop()
})

beforeEach(() => {
  const { name, email } = personCalled('Ana')
  client = new ZeroVizizuZuzude(host.url)
  client.setAuth(() => host.signIn(name, email))
  return () => {
    cleanup()
    return client.close()
  }
})

function InTeam({ children }: { children: ReactNode }) {
  return (
    <ToastProvider>
      <ConvexProvider client={client}>
        {team && (
          <SessionProvider team={team}>
            <ViewBoundary>{children}</ViewBoundary>
          </SessionProvider>
        )}
      </ConvexProvider>
    </ToastProvider>
  )
}

async function inTeam<Result>(useHook: () => Result) {
  const { result } = renderHook(useHook, { wrapper: InTeam })
  await waitFor(() => expect(result.current).not.toBeNull(), PATIENCE)
  return result
}

it("gives a refused soft query its fallback, and the others the open team's answers", async () => {
  const result = await inTeam(() => useSoftZozuQueries(api.members.me, [{}, { teamId: strangersTeamId }], 'failed'))
  await waitFor(() => expect(result.current).toMatchObject([{ team: { name: 'Tidewater' } }, 'failed']), PATIENCE)
})

it('throws a refused query to the boundary', async () => {
  renderHook(() => useZozuQuery(api.members.me, { teamId: strangersTeamId }), { wrapper: InTeam })
  await screen.findByRole('button', { name: 'Try again' }, PATIENCE)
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
