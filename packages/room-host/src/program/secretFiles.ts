import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { OWNER_KEY_FILE, SEAL_KEY_FILE, SIGNING_KEY_FILE } from '../local/dataFolder'
import { RoomError } from '../RoomError'
import { newKey, newSigningKey, type Secrets } from '../secrets'

const SHORTEST_KEY = 32

/** Each is made once for a data folder. Only the holder of the database's lock may call this. */
export function loadSecrets(dataFolder: string): Secrets {
  return {
    ownerKey: keep(join(dataFolder, OWNER_KEY_FILE), newKey),
    sealKey: keep(join(dataFolder, SEAL_KEY_FILE), newKey),
    signingKey: keep(join(dataFolder, SIGNING_KEY_FILE), newSigningKey),
  }
}

function keep(path: string, make: () => string): string {
  if (!existsSync(path)) {
    writeFileSync(`${path}.new`, make(), { mode: 0o600, flush: true })
    renameSync(`${path}.new`, path)
  }
  const key = readFileSync(path, 'utf8').trim()
  if (key.length >= SHORTEST_KEY) return key
  throw new RoomError(
    'damaged',
    `The key in ${path} is damaged: put a backup in its place, or delete it to get a new one.`,
  )
}
