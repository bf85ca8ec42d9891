import { setPriority } from 'node:os'
import { RoomError } from '../RoomError'
import { checkUnusedFile } from '../store/sqlite'
import { EXIT_DAMAGED } from './damageCheck'

const LOW_PRIORITY = 10

// The process behind `findsDamage`.
setPriority(LOW_PRIORITY)
try {
  checkUnusedFile(process.argv[2] ?? '')
} catch (error) {
  process.exitCode = error instanceof RoomError && error.code === 'damaged' ? EXIT_DAMAGED : 1
}
