import { useEffect } from 'react'
import { localStore } from '../preferences/storage'
import { analytics, track } from '../reports/analytics'

// Holds the last session that was counted, so that a reload or a restart counts nothing again.
const SESSION_KEY = 'varlo.analytics.session'
const SIGNED_OUT = 'signed-out'

export function useSignedOutEvent(isLoaded: boolean, isSignedIn: boolean): void {
  useEffect(() => {
    if (!isLoaded || isSignedIn) return
    const counted = countedSession()
    if (!counted || counted === SIGNED_OUT) return
    track('signed_out', {}, { beforeReload: true })
    analytics.reset()
    localStore.write(SESSION_KEY, SIGNED_OUT)
  }, [isLoaded, isSignedIn])
}

/** Waits for `ready`: the sign-in service may reload the page just after a sign-in, and the event would be lost. */
export function useSignedInEvent(sessionId: string | undefined, ready: boolean): void {
  useEffect(() => {
    if (!ready || !sessionId) return
    const counted = countedSession()
    if (counted === undefined || counted === sessionId) return
    track('signed_in')
    localStore.write(SESSION_KEY, sessionId)
  }, [sessionId, ready])
}

/** Null before the first sign-in here; nothing when storage can't be read, and then nothing is counted. */
function countedSession(): string | null | undefined {
  try {
    return localStorage.getItem(SESSION_KEY)
  } catch {
    return undefined
  }
}
