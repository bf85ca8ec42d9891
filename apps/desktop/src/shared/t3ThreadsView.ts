import type { T3ThreadList } from '@varlo/protocol/t3Sharing'

/** This computer's T3 Code threads as its bridge lists them, or why there is no list. */
export type T3ThreadsView = T3ThreadList | { state: 'bridge_off' } | { state: 'unavailable'; error: string }
