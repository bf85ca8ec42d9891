import { version } from '../../../package.json'

/** Of everything here: app, bridge, command line and room are built and released together. */
export const VERSION = version
