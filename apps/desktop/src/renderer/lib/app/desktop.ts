import type { Desktop } from '../../../shared/desktopInterface'

/** Empty outside the app, or nearly so: a missing member means that its feature is off. */
export const desktop: Desktop = globalThis.varlo ?? globalThis.varloCommands ?? {}

/** Test and screenshot runs open no device and play no call sound. */
export const fakeMedia = desktop.fakeMedia === true
