// What differs between Windows, macOS and Linux. Each rule takes the platform, so any of them can be tested anywhere.
export * from './platform/environment'
export * from './platform/executables'
export * from './platform/paths'
export * from './platform/quoting'
export * from './platform/shells'
export * from './platform/spawnExecutable'
