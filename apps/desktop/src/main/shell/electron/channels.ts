export const REQUEST = 'varlo:request'
export const NOTE = 'varlo:note'
export const PUSH = 'varlo:push'

/** The preload script learns from its own command line what to publish. */
export const SURFACES_SWITCH = '--varlo-surfaces='
