import { useMemo, useSyncExternalStore } from 'react'
import { createStore } from '../react/store'
import { log } from '../reports/log'
import { type SignIn, useSignIn } from './signIn'

// A computer that wakes from sleep asks for a token before its network is back.
const TOKEN_RETRIES_MS = [1000, 2000, 4000, 8000]

const rehands = createStore(0)

/** The session as the backend client's provider takes it. */
export function useClerkConvexAuth() {
  const { isLoaded, isSignedIn, getToken } = useSignIn()
  const rehandCount = useSyncExternalStore(rehands.subscribe, rehands.read)
  // The count only makes this a new function, which the provider takes for a new session.
  const fetchAccessToken = useMemo(() => tokenFetcher(getToken), [getToken, rehandCount])
  return useMemo(
    () => ({ isLoading: !isLoaded, isAuthenticated: isSignedIn, fetchAccessToken }),
    [isLoaded, isSignedIn, fetchAccessToken],
  )
}

/** Has the backend treat the current session as a fresh one. */
export function retryConvexAuth(): void {
  rehands.write(rehands.read() + 1)
}

function tokenFetcher(getToken: SignIn['getToken']) {
  return async ({ forceRefreshToken }: { forceRefreshToken: boolean }): Promise<string | null> => {
    for (let tries = 1; ; tries++) {
      try {
        const token = await getToken({ skipCache: forceRefreshToken })
        if (tries > 1) log.info('auth', 'session token fetched after retrying', { tries })
        return token
      } catch (error) {
        const waitMs = TOKEN_RETRIES_MS[tries - 1]
        if (waitMs === undefined) {
          log.warn('auth', "couldn't fetch a session token", {
            tries,
            type: error instanceof Error ? error.name : 'unknown',
          })
          return null
        }
        await new Promise((resolve) => setTimeout(resolve, waitMs))
      }
    }
  }
}
