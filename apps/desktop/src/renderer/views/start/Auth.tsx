import { useConvexAuth } from 'convex/react'
import { UpdateReady } from '../../components/updates/UpdateReady'
import { ViewBoundary } from '../../components/ViewBoundary'
import { Wordmark } from '../../components/Wordmark'
import type { Preferences } from '../../lib/preferences/theme'
import { useHeadStart } from '../../lib/session/useHeadStart'
import { useSessionLog } from '../../lib/signIn/sessionLog'
import { useSignIn } from '../../lib/signIn/signIn'
import { useSignedOutEvent } from '../../lib/signIn/signInEvents'
import { Gate, Splash } from './Gate'
import { Teams } from './Teams'

/** The first two gates: the person signs in, and the room accepts their session. */
export function Auth({ prefs }: { prefs: Preferences }) {
  const { isLoaded, isSignedIn, Card } = useSignIn()
  const { isLoading, isAuthenticated } = useConvexAuth()
  useSessionLog(isLoaded, isSignedIn, isLoading, isAuthenticated)
  useSignedOutEvent(isLoaded, isSignedIn)
  useHeadStart(isSignedIn)

  if (!isLoaded || (isSignedIn && isLoading)) return <Splash text="Loading…" />
  if (!isSignedIn) {
    return (
      <Gate>
        <Wordmark size={26} lively />
        <Card />
        <UpdateReady placement="gate" />
      </Gate>
    )
  }
  if (!isAuthenticated) return <Splash text="Connecting…" />
  return (
    <ViewBoundary>
      <Teams prefs={prefs} />
    </ViewBoundary>
  )
}
