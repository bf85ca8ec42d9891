import { createHash } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { app, safeStorage } from 'electron'
import { protectsTokens } from '../../signIn/guardedStorage'
import type { Secrets } from '../desktopShell'

export const safeStorageSecrets: Secrets = {
  areProtected() {
    if (!app.isReady()) return undefined
    const backend = process.platform === 'linux' ? safeStorage.getSelectedStorageBackend() : undefined
    return protectsTokens(process.platform, backend)
  },
  store: {
    // One that the keyring can no longer open is as good as none.
    getItem: (key) =>
      readFile(fileFor(key), 'utf8')
        .then((sealed) => safeStorage.decryptString(Buffer.from(sealed, 'base64')))
        .catch(() => null),
    setItem: async (key, value) =>
      replaceFile(fileFor(key), safeStorage.encryptString(value).toString('base64'), 0o600),
    removeItem: (key) => rm(fileFor(key), { force: true }),
  },
}

function fileFor(key: string): string {
  return join(app.getPath('userData'), 'tokens', createHash('sha256').update(key).digest('hex'))
}
