// What differs between Windows, macOS and Linux. Each rule takes the platform, so any of them can be tested anywhere.
export * from './environment'
export * from './executables'
export * from './paths'
export * from './quoting'
export * from './shells'
export * from './spawnExecutable'
