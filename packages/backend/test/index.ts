export * from './support/machines'
export * from './support/rooms'
export * from './support/teams'
export * from './support/workshop'
