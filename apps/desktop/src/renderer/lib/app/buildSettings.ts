declare const VARLO_BUILD_SIGN_IN_KEY: string | undefined

/** The sign-in service's publishable key. Without one, people sign in to the room on this computer. */
export const SIGN_IN_KEY =
  typeof VARLO_BUILD_SIGN_IN_KEY === 'string' ? VARLO_BUILD_SIGN_IN_KEY || undefined : undefined
