import { ClerkProvider as DesktopProvider } from '@clerk/electron/react'
import { ClerkProvider as BrowserProvider, SignIn as SignInWidget, UserButton, useAuth } from '@clerk/react'
import { type ReactNode, useMemo } from 'react'
import type { Preferences } from '../../lib/preferences/theme'
import { type SignIn, SignInContext } from '../../lib/signIn/signIn'
import { clerkAppearance } from './clerkAppearance'
import { offerToClerk } from './clerkDesktop'

interface Props {
  publishableKey: string
  theme: Preferences['theme']
  children: ReactNode
}

// The app's origin can hold no cookie of the sign-in service, so there its token travels in a header.
const help = globalThis.varloHostedSignIn
const ClerkProvider = help ? DesktopProvider : BrowserProvider
if (help) offerToClerk(help)

/** Signing in through the sign-in service, with its own widgets. */
export function HostedSignIn({ publishableKey, theme, children }: Props) {
  const appearance = useMemo(() => clerkAppearance(theme), [theme])
  return (
    <ClerkProvider publishableKey={publishableKey} appearance={appearance} afterSignOutUrl="/">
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
