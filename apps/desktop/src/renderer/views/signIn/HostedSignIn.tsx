import { ClerkProvider, SignIn as SignInWidget, UserButton, useAuth } from '@clerk/clerk-react'
import { type ReactNode, useMemo } from 'react'
import type { Preferences } from '../../lib/preferences/theme'
import { type SignIn, SignInContext } from '../../lib/signIn/signIn'
import { clerkAppearance } from './clerkAppearance'
import { keepTokensIn } from './clerkTokens'

interface Props {
  publishableKey: string
  theme: Preferences['theme']
  children: ReactNode
}

const tokens = globalThis.varloTokens
if (tokens) keepTokensIn(tokens)

/** Signing in through the sign-in service, with its own widgets. */
export function HostedSignIn({ publishableKey, theme, children }: Props) {
  const appearance = useMemo(() => clerkAppearance(theme), [theme])
  return (
    <ClerkProvider
      publishableKey={publishableKey}
      appearance={appearance}
      afterSignOutUrl="/"
      standardBrowser={!tokens}
    >
      <HostedSession>{children}</HostedSession>
    </ClerkProvider>
  )
}

function HostedSession({ children }: { children: ReactNode }) {
  const { isLoaded, isSignedIn, sessionId, getToken, signOut } = useAuth()
  const signIn = useMemo<SignIn>(
    () => ({
      isLoaded,
      isSignedIn: isSignedIn === true,
      sessionId: sessionId ?? undefined,
      getToken,
      signOut: () => signOut(),
      Card,
      AccountButton: UserButton,
    }),
    [isLoaded, isSignedIn, sessionId, getToken, signOut],
  )
  return <SignInContext value={signIn}>{children}</SignInContext>
}

function Card() {
  return <SignInWidget routing="hash" withSignUp />
}
