export * from './support/rooms'
export * from './support/teams'
