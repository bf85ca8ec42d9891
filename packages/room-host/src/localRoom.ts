// Other programs bundle this, so nothing here may import the engine, SQLite or the bundler.

export { isSafeToOpen, provesRoom, RoomAgent } from './local/connections'
export { type LocalRoom, readLocalRoom, roomDataFolder } from './local/dataFolder'
export { ensureLocalRoom, stopLocalRoom } from './local/lifecycle'
export { updateProgress } from './local/progress'
export { commandLineToken, signInLocally } from './local/signIn'
export { runningLocalRoom } from './local/status'
export { RoomError } from './RoomError'
