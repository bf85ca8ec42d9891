import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { OWNER_KEY_FILE, SEAL_KEY_FILE, SIGNING_KEY_FILE } from '../local/dataFolder'
import { RoomError } from '../RoomError'
import { isKey, isSigningKey, newKey, newSigningKey, type Secrets } from '../secrets'

const KEY = { make: newKey, isSound: isKey }
const SIGNING_KEY = { make: newSigningKey, isSound: isSigningKey }

/** Each is made once for a data folder. Only the holder of the database's lock may call this. */
export function loadSecrets(dataFolder: string, mayMake: boolean): Secrets {
  const load = (name: string, kind: typeof KEY) => {
    const path = join(dataFolder, name)
    if (mayMake && !existsSync(path)) {
      writeFileSync(`${path}.new`, kind.make(), { mode: 0o600, flush: true })
      renameSync(`${path}.new`, path)
    }
    const key = existsSync(path) ? readFileSync(path, 'utf8').trim() : ''
    if (kind.isSound(key)) return key
    const remedy = 'put its backup back, or delete it and run `npx varlo-room start` to get a new one'
    throw new RoomError('damaged', `The key in ${path} is missing or damaged: ${remedy}.`)
  }
  return {
    ownerKey: load(OWNER_KEY_FILE, KEY),
    sealKey: load(SEAL_KEY_FILE, KEY),
    signingKey: load(SIGNING_KEY_FILE, SIGNING_KEY),
  }
}
