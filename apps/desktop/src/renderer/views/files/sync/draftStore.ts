import { isRecord } from '@varlo/protocol/isRecord'
import type { GuardedStorage } from '../../../lib/preferences/storage'
import { readStoredJson } from '../../../lib/preferences/storedJson'

const DRAFT_KEY = 'varlo.doc-draft.'
const ASIDE_KEY = 'varlo.doc-drafts-aside.'

export interface DocDraft {
  content: string
  /** The version that these edits started from. */
  base: number
  rev: string
}

export type DraftStore = ReturnType<typeof draftStore>

/** A Doc's unsaved text on this computer: the one being written, and earlier ones that nobody has decided on yet. */
export function draftStore(storage: GuardedStorage) {
  function read(fileId: string): DocDraft | undefined {
    const stored = readStoredJson(DRAFT_KEY + fileId, storage)
    return isDraft(stored) ? stored : undefined
  }

  /** Newest first. */
  function readAside(fileId: string): DocDraft[] {
    const stored = readStoredJson(ASIDE_KEY + fileId, storage)
    return Array.isArray(stored) ? stored.filter(isDraft) : []
  }

  return {
    read,
    readAside,

    /** Gives the new revision. */
    write(fileId: string, { content, base }: Omit<DocDraft, 'rev'>): string {
      const rev = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`
      storage.write(DRAFT_KEY + fileId, JSON.stringify({ content, base, rev }))
      return rev
    },

    /** Keeps a draft safe from the next `write`. */
    setAside(fileId: string, draft: DocDraft): void {
      const aside = readAside(fileId)
      if (aside.some(({ rev }) => rev === draft.rev)) return
      storage.write(ASIDE_KEY + fileId, JSON.stringify([draft, ...aside]))
    },

    hasAny: (fileId: string): boolean => [DRAFT_KEY, ASIDE_KEY].some((key) => storage.read(key + fileId) !== undefined),

    forget(fileId: string): void {
      storage.remove(DRAFT_KEY + fileId)
      storage.remove(ASIDE_KEY + fileId)
    },

    /** After that revision was saved or discarded. A later edit with another text stays. */
    settle(fileId: string, rev: string, saved?: string): void {
      const isSettled = (draft: DocDraft) => draft.rev === rev || draft.content === saved
      const draft = read(fileId)
      if (draft && isSettled(draft)) storage.remove(DRAFT_KEY + fileId)
      const aside = readAside(fileId)
      const left = aside.filter((other) => !isSettled(other))
      if (left.length === 0) storage.remove(ASIDE_KEY + fileId)
      else if (left.length < aside.length) storage.write(ASIDE_KEY + fileId, JSON.stringify(left))
    },
  }
}

function isDraft(value: unknown): value is DocDraft {
  return (
    isRecord(value) &&
    typeof value.content === 'string' &&
    typeof value.base === 'number' &&
    typeof value.rev === 'string'
  )
}
