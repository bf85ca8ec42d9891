import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Id } from '../convex/_generated/dataModel'
import { fileUrl, readFileLink } from '../convex/model/http/fileLinks'
import { seal, unseal } from '../convex/model/secrets'

beforeEach(() => {
  vi.stubEnv('ROOM_SEAL_KEY', 'first key')
  vi.stubEnv('CONVEX_SITE_URL', 'http://room.test')
  return () => vi.unstubAllEnvs()
})

it('what is sealed opens under the same key only', () => {
  const sealed = seal('tökén')
  expect(unseal(sealed)).toBe('tökén')
  vi.stubEnv('ROOM_SEAL_KEY', 'second key')
  expect(() => unseal(sealed)).toThrow()
})

describe("a file's address", () => {
  const file = {
    storageId: 'stored' as Id<'_storage'>,
    name: "Ana's plan (1)/ü #2.pdf",
    contentType: 'application/pdf',
  }
  const pathOf = (options = {}) => new URL(fileUrl(file, options)).pathname

  it('names its file until it expires', () => {
    expect(readFileLink(pathOf({ expiresAt: 100 }), 99)).toEqual({ ...file, download: false })
    expect(readFileLink(pathOf({ expiresAt: 100 }), 100)).toBeNull()
  })

  it("can't be renamed, or given the terms of another", () => {
    const [lastingTerms] = pathOf().split('.')
    expect(readFileLink(pathOf({ expiresAt: 100 }).replace(/^[^.]+/, lastingTerms ?? ''), 0)).toBeNull()
    expect(readFileLink(pathOf().replace(/pdf$/, 'exe'), 0)).toBeNull()
    expect(readFileLink('/files/nonsense', 0)).toBeNull()
  })
})
