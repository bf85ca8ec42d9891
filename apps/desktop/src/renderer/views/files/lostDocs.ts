import type { Id } from '@varlo/backend/dataModel'
import { isRecord } from '@varlo/protocol/isRecord'
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { type BoxKind, unsentIn } from '../../lib/preferences/unsent'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { draftStore } from './sync/draftStore'
import { useUnsavedTexts } from './useUnsavedTexts'

type Doc = Pick<ProjectFile, 'fileId'>

const DOCS: BoxKind<ProjectFile[]> = {
  empty: [],
  isEmpty: (docs) => docs.length === 0,
  read: (stored) => (Array.isArray(stored) && stored.every(isDoc) ? stored : undefined),
  join: (earlier, since) => since.reduce(withDoc, earlier),
}

/**
 * The Docs that teammates have deleted and whose text is still wanted here: it was open when its Doc went, or not all of
 * it had reached the room. Such a text lies among the unsaved ones, and this list knows what its Doc was.
 */
export function useLostDocs(projectId: Id<'projects'>, files: Doc[] | undefined, openId: FileId | undefined) {
  const { memberId } = useSession().me
  const unsaved = useUnsavedTexts()
  const drafts = useMemo(() => unsaved && draftStore(unsaved), [unsaved])
  const list = unsentIn(memberId, `docs ${projectId}`, DOCS)
  const written = useSyncExternalStore(list.subscribe, list.read)
  const gone = files ? written.filter((doc) => !files.some(({ fileId }) => fileId === doc.fileId)) : []
  const isWanted = ({ fileId }: Doc) => fileId === openId || drafts?.hasAny(fileId) === true

  useEffect(() => {
    const unwanted = drafts ? gone.filter((doc) => !isWanted(doc)) : []
    if (unwanted.length > 0) list.write(written.filter((doc) => !unwanted.includes(doc)))
  })

  return {
    lost: gone.filter(isWanted),
    /** A Doc in which this person writes. */
    keep(doc: ProjectFile) {
      list.write(withDoc(list.read(), doc))
    },
    forget(fileId: FileId) {
      drafts?.forget(fileId)
      list.write(list.read().filter((doc) => doc.fileId !== fileId))
    },
  }
}

function withDoc(docs: ProjectFile[], doc: ProjectFile): ProjectFile[] {
  // Its text is the unsaved one, of whatever version.
  return [...docs.filter(({ fileId }) => fileId !== doc.fileId), { ...doc, content: '', version: 0 }]
}

function isDoc(value: unknown): value is ProjectFile {
  return isRecord(value) && typeof value.fileId === 'string' && value.format === 'markdown' && isRecord(value.updatedBy)
}
