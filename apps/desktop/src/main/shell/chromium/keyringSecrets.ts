import { createRequire } from 'node:module'
import type { Secrets } from '../desktopShell'

/** `service` keeps the secrets of two data folders apart. */
export function keyringSecrets(service: () => string): Secrets {
  function entry(key: string) {
    // Loaded late: most runs keep no secret, and the compiled file may be missing for this system.
    const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring')
    return new Entry(service(), key)
  }

  function areProtected(): boolean {
    try {
      const probe = entry('probe')
      probe.setPassword('probe')
      return probe.deletePassword()
    } catch {
      return false
    }
  }

  return {
    areProtected,
    store: {
      getItem: async (key) => entry(key).getPassword(),
      setItem: async (key, value) => entry(key).setPassword(value),
      // Without a keyring nothing was ever stored.
      removeItem: async (key) => void (areProtected() && entry(key).deletePassword()),
    },
  }
}
