// What both the window and the main process know of the build.
declare const VARLO_BUILD_SITE_ORIGIN: string | undefined
declare const VARLO_BUILD_SENTRY_DSN: string | undefined
declare const VARLO_BUILD_POSTHOG_KEY: string | undefined
declare const VARLO_BUILD_POSTHOG_HOST: string | undefined
declare const VARLO_BUILD_POSTHOG_ASSETS_HOST: string | undefined

/** The product's site. Without one, links lead to the room's own site, and there is no feed of updates. */
export const SITE_ORIGIN = (typeof VARLO_BUILD_SITE_ORIGIN === 'string' && VARLO_BUILD_SITE_ORIGIN) || undefined

/** Where error reports go. */
export const SENTRY_DSN = typeof VARLO_BUILD_SENTRY_DSN === 'string' ? VARLO_BUILD_SENTRY_DSN : ''

/** The project that usage data goes to, the service that takes it, and the one that has the project's settings. */
export const POSTHOG_KEY = typeof VARLO_BUILD_POSTHOG_KEY === 'string' ? VARLO_BUILD_POSTHOG_KEY : ''
export const POSTHOG_HOST =
  (typeof VARLO_BUILD_POSTHOG_HOST === 'string' && VARLO_BUILD_POSTHOG_HOST) || 'https://us.i.posthog.com'
export const POSTHOG_ASSETS_HOST =
  (typeof VARLO_BUILD_POSTHOG_ASSETS_HOST === 'string' && VARLO_BUILD_POSTHOG_ASSETS_HOST) ||
  POSTHOG_HOST.replace('.i.posthog.com', '-assets.i.posthog.com')
