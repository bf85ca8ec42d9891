import { type ComponentType, createContext, use } from 'react'

/** All that the window knows of signing in, whether to the room on this computer or through the sign-in service. */
export interface SignIn {
  isLoaded: boolean
  isSignedIn: boolean
  sessionId: string | undefined
  /** A new function counts as a new session: keep it the same while the session is. */
  getToken(options: { skipCache: boolean }): Promise<string | null>
  signOut(): Promise<void>
  Card: ComponentType
  AccountButton: ComponentType
}

export const SignInContext = createContext<SignIn | undefined>(undefined)

export function useSignIn(): SignIn {
  const signIn = use(SignInContext)
  if (!signIn) throw new Error('useSignIn outside a sign-in provider')
  return signIn
}
