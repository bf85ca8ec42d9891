import { retryDelay } from '@varlo/protocol/retryDelay'
import { useEffect, useRef } from 'react'
import { endAppCall } from '../call/currentCall'
import { log } from '../reports/log'
import { retryConvexAuth } from './auth'

const FIRST_REHAND_MS = 2000
const LONGEST_REHAND_MS = 30_000

/** Logs how the session fares, and hands a refused one to the backend again after ever longer waits. */
export function useSessionLog(
  isLoaded: boolean,
  isSignedIn: boolean,
  convexLoading: boolean,
  convexAuthenticated: boolean,
): void {
  const isDecided = isLoaded && isSignedIn && !convexLoading
  const isSignedOut = isLoaded && !isSignedIn
  const isAnswerStale = useRef(false)
  const rehandCount = useRef(0)

  useEffect(() => {
    if (isLoaded) log.info('auth', isSignedIn ? 'signed in' : 'signed out')
    if (isLoaded && !isSignedIn) void endAppCall()
  }, [isLoaded, isSignedIn])

  useEffect(() => {
    // After a sign-in the client goes on reporting the signed-out state until the backend has answered.
    if (isSignedOut) isAnswerStale.current = true
    else if (!isDecided || convexAuthenticated) isAnswerStale.current = false
    if (!isDecided || isAnswerStale.current) return
    log.info('auth', convexAuthenticated ? 'convex session accepted' : 'convex session refused')
  }, [isSignedOut, isDecided, convexAuthenticated])

  useEffect(() => {
    if (!isDecided) return
    if (convexAuthenticated) {
      rehandCount.current = 0
      return
    }
    const rehand = () => {
      log.warn('auth', 'handing the session to convex again', { attempt: ++rehandCount.current })
      retryConvexAuth()
    }
    const timer = setTimeout(rehand, retryDelay(rehandCount.current, FIRST_REHAND_MS, LONGEST_REHAND_MS))
    return () => clearTimeout(timer)
  }, [isDecided, convexAuthenticated])
}
