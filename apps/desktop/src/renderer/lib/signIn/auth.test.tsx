// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { recentLines } from '../reports/log'
import { useClerkConvexAuth } from './auth'
import { useSessionLog } from './sessionLog'
import { type SignIn, SignInContext } from './signIn'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function renderAuth(getToken: SignIn['getToken']) {
  const nothing = () => null
  const signIn = { isLoaded: true, isSignedIn: true, sessionId: 'one', getToken, signOut: async () => {} }
  const value = { ...signIn, Card: nothing, AccountButton: nothing }
  return renderHook(
    ({ isLoading, isAccepted }) => {
      useSessionLog(true, true, isLoading, isAccepted)
      return useClerkConvexAuth()
    },
    {
      initialProps: { isLoading: true, isAccepted: false },
      wrapper: ({ children }) => <SignInContext value={value}>{children}</SignInContext>,
    },
  )
}

it.each([
  [2, 'token', 3000],
  [5, null, 15_000],
])('a token fetch that fails %i times gives %s after %i ms', async (failures, token, waitedMs) => {
  let tries = 0
  const { result } = renderAuth(() => (++tries > failures ? Promise.resolve('token') : Promise.reject(new Error())))
  const fetched = result.current.fetchAccessToken({ forceRefreshToken: false }).then((given) => [given, Date.now()])
  await vi.runAllTimersAsync()
  expect(await fetched).toEqual([token, waitedMs])
})

it('hands a refused session in again after ever longer waits, which start over once it is accepted', () => {
  const { result, rerender } = renderAuth(async () => 'token')
  const secondsAfter = (isAccepted: boolean) => {
    const [before, since] = [result.current.fetchAccessToken, Date.now()]
    rerender({ isLoading: false, isAccepted })
    act(() => void vi.runAllTimers())
    rerender({ isLoading: true, isAccepted: false })
    return result.current.fetchAccessToken === before ? 'never' : (Date.now() - since) / 1000
  }
  const answers = [false, false, false, false, false, false, true, false]
  expect(answers.map(secondsAfter)).toEqual([2, 4, 8, 16, 30, 30, 'never', 2])
})

it('logs a refusal only when the backend has refused, not while a new sign-in is on its way', () => {
  const signedOut = { isSignedIn: false, isLoading: false, isAccepted: false }
  const { rerender } = renderHook((now) => useSessionLog(true, now.isSignedIn, now.isLoading, now.isAccepted), {
    initialProps: signedOut,
  })
  const linesBefore = recentLines().length
  for (const change of [{}, { isAccepted: true }, { isLoading: true }, {}]) {
    rerender({ ...signedOut, isSignedIn: true, ...change })
  }
  const messages = recentLines()
    .slice(linesBefore)
    .map(({ message }) => message)
  expect(messages).toEqual(['signed in', 'convex session accepted', 'convex session refused'])
})
