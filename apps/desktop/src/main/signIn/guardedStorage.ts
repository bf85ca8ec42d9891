import type { TokenStore } from '../../shared/signIn'
import type { Secrets } from '../shell/desktopShell'

/** Keeps tokens off a disk that no keyring protects, and clears away those that an earlier run left there. */
export function guardedStorage({ store: disk, areProtected }: Secrets): TokenStore {
  const memory = new Map<string, string>()
  const removed = new Set<string>()
  let decision: boolean | undefined

  function persistTokens(): boolean | undefined {
    if (decision !== undefined) return decision
    decision = areProtected()
    if (decision === false) {
      console.warn('Varlo Roda: no system keyring, so the sign-in is kept in memory only until the app quits.')
    }
    return decision
  }

  async function clearUnprotected(key: string): Promise<void> {
    if (persistTokens() !== false || removed.has(key)) return
    removed.add(key)
    await disk.removeItem(key)
  }

  return {
    async getItem(key) {
      const held = memory.get(key)
      if (held !== undefined) return held
      if (persistTokens()) return disk.getItem(key)
      await clearUnprotected(key)
      return null
    },
    async setItem(key, value) {
      if (persistTokens()) {
        memory.delete(key)
        return disk.setItem(key, value)
      }
      memory.set(key, value)
      await clearUnprotected(key)
    },
    async removeItem(key) {
      memory.delete(key)
      await disk.removeItem(key)
    },
  }
}

/** Linux's fallback "basic_text" encrypts with a fixed key, yet reports encryption as available. */
export function protectsTokens(platform: string, linuxBackend: string | undefined): boolean {
  return platform !== 'linux' || (linuxBackend !== undefined && !['basic_text', 'unknown'].includes(linuxBackend))
}
