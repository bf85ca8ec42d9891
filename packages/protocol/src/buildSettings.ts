declare const VARLO_BUILD_ROOM_URL: string | undefined
declare const VARLO_BUILD_ROOM_SITE_URL: string | undefined

/** The hosted deployment that this build was made for. Without one, programs use the room on this computer. */
export const BUILT_IN_ROOM_URL =
  typeof VARLO_BUILD_ROOM_URL === 'string' ? VARLO_BUILD_ROOM_URL || undefined : undefined

/** That deployment's site. Only one with domains of its own needs it: otherwise one address tells the other. */
export const BUILT_IN_SITE_URL =
  typeof VARLO_BUILD_ROOM_SITE_URL === 'string' ? VARLO_BUILD_ROOM_SITE_URL || undefined : undefined
