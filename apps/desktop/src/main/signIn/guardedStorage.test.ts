import { expect, it, vi } from 'vitest'
import { guardedStorage, protectsTokens } from './guardedStorage'

it.each([
  ['under a keyring are on disk', true, 'earlier', { old: 'earlier', fresh: 'new' }],
  ['without one are in memory, and old ones are cleared away', false, null, {}],
  ['before the shell is ready leave the disk alone', undefined, null, { old: 'earlier' }],
])('tokens %s', async (_case, areProtected, oldToken, onDisk) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const disk = new Map([['old', 'earlier']])
  const storage = guardedStorage({
    areProtected: () => areProtected,
    store: {
      getItem: async (key) => disk.get(key) ?? null,
      setItem: async (key, value) => void disk.set(key, value),
      removeItem: async (key) => void disk.delete(key),
    },
  })
  await storage.setItem('fresh', 'new')
  expect([await storage.getItem('fresh'), await storage.getItem('old')]).toEqual(['new', oldToken])
  expect(Object.fromEntries(disk)).toEqual(onDisk)

  await storage.removeItem('fresh')
  expect(await storage.getItem('fresh')).toBeNull()
})

it.each([
  ['darwin', undefined, true],
  ['linux', 'gnome_libsecret', true],
  ['linux', 'basic_text', false],
  ['linux', 'unknown', false],
])('%s with the backend %s protects tokens: %s', (platform, backend, protects) => {
  expect(protectsTokens(platform, backend)).toBe(protects)
})
