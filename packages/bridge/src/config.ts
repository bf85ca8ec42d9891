// The bridge home, and `bridge.json` in it.
export * from './config/configFile'
export * from './config/configLock'
export * from './config/home'
export * from './config/limits'
