export * from './claude'
export * from './commandLine'
export * from './defaultAdapters'
export * from './types'
