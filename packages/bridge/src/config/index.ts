// The bridge home, and `bridge.json` in it.
export * from './configFile'
export * from './configLock'
export * from './home'
export * from './limits'
