declare const VARLO_BUILD_SIGN_IN_KEY: string | undefined
declare const VARLO_BUILD_SITE_ORIGIN: string | undefined

/** The sign-in service's publishable key. Without one, people sign in to the room on this computer. */
export const SIGN_IN_KEY =
  typeof VARLO_BUILD_SIGN_IN_KEY === 'string' ? VARLO_BUILD_SIGN_IN_KEY || undefined : undefined

/** The product's site. Without one, links lead to the room's own site. */
export const SITE_ORIGIN =
  typeof VARLO_BUILD_SITE_ORIGIN === 'string' ? VARLO_BUILD_SITE_ORIGIN || undefined : undefined
