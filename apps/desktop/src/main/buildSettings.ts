import { VERSION } from '@varlo/protocol/version'

declare const VARLO_BUILD_SIGN_IN_KEY: string | undefined
declare const VARLO_BUILD_LIVEKIT_URL: string | undefined
declare const VARLO_BUILD_UPDATE_KEYS: string | undefined
declare const VARLO_BUILD_WEBSITE: string | undefined

export const APP_NAME = 'Varlo Roda'
export const APP_ID = 'com.dalviorrentdynamics.varloroom'
export const APP_VERSION = VERSION

/** The publishable key of the hosted sign-in. */
export const SIGN_IN_KEY = typeof VARLO_BUILD_SIGN_IN_KEY === 'string' ? VARLO_BUILD_SIGN_IN_KEY : ''
export const WEBSITE = typeof VARLO_BUILD_WEBSITE === 'string' ? VARLO_BUILD_WEBSITE : ''

/** A LiveKit server of the team's own, which the page's policy must admit. */
export const CALL_SERVER = typeof VARLO_BUILD_LIVEKIT_URL === 'string' ? VARLO_BUILD_LIVEKIT_URL : ''

/** The release keys whose installers this build takes: `id:key`, with commas between. */
export const UPDATE_KEYS = typeof VARLO_BUILD_UPDATE_KEYS === 'string' ? VARLO_BUILD_UPDATE_KEYS : ''
