import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import type { LocalSession, LocalSignIn } from '../../../shared/signIn'
import { type SignIn, SignInContext } from '../../lib/signIn/signIn'
import { LocalAccountButton } from './LocalAccountButton'
import { LocalSignInCard } from './LocalSignInCard'
import './signIn.css'

/** Signing in to the room on this computer, with a name and an e-mail address. */
export function LocalSignInProvider({ service, children }: { service: LocalSignIn; children: ReactNode }) {
  // Nothing until it is known; null while nobody is signed in.
  const [session, setSession] = useState<LocalSession | null>()
  useEffect(() => {
    service.session().then(setSession, () => setSession(null))
  }, [service])

  const getToken = useCallback(() => service.token(), [service])
  const signIn = useMemo<SignIn>(() => {
    // The page's connection would send again what the room hasn't answered yet, as whoever signs in next.
    const signOut = () => service.signOut().then(() => location.reload())
    return {
      isLoaded: session !== undefined,
      isSignedIn: Boolean(session),
      sessionId: session?.sessionId,
      getToken,
      signOut,
      Card: () => <LocalSignInCard onSignIn={(person) => service.signIn(person).then(setSession)} />,
      AccountButton: () => session && <LocalAccountButton person={session} onSignOut={signOut} />,
    }
  }, [service, session, getToken])

  return <SignInContext value={signIn}>{children}</SignInContext>
}
