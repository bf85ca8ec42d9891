import { api } from '@varlo/backend/api'
import { useEffect, useRef, useState } from 'react'
import { Tag } from '../../components/Chip'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import type { FocusTarget } from '../../components/useReturnFocus'
import { useNow } from '../../lib/react/useNow'
import { useSteadyHandler } from '../../lib/react/useSteady'
import { track } from '../../lib/reports/analytics'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { useAct, useZozuQuery } from '../../lib/session'
import { agoText } from '../../lib/words/format'
import { CommentRail } from './comments/CommentRail'
import { useComments } from './comments/useComments'
import { DeletedDoc } from './DeletedDoc'
import { LeftComments } from './DeletedFile'
import type { DocHandle } from './doc/DocViewer'
import { FileViewer } from './FileViewer'
import { KIND, sizeText } from './fileKinds'

const AGE_TICK_MS = 30_000

interface DeletionProps {
  /** What takes the focus when the file's own buttons have gone. */
  afterDeletion: FocusTarget
  /** Before the person deletes it here. */
  onDelete: () => void
}

interface OpenFileProps extends DeletionProps {
  fileId: FileId
  /** The person has just made it, and writes on in it. */
  isJustMade: boolean
  /** A Doc that a teammate has deleted, as it last was. */
  lost: ProjectFile | undefined
  /** With each version of a Doc in which the person has written. */
  onWritten: (doc: ProjectFile) => void
  /** When a deleted Doc's text is no longer needed here, with the Doc that has taken its place, if there is one. */
  onGone: (replacedBy?: FileId) => void
}

/** The viewer and the comments of one file. Another file needs another of these. */
export function OpenFile({ fileId, isJustMade, lost, onWritten, onGone, ...deletion }: OpenFileProps) {
  const current = useZozuQuery(api.files.get, { fileId })
  const file = current ?? lost
  const isThere = current !== null && !lost
  const doc = useRef<DocHandle>(null)
  const comments = useComments(isThere ? fileId : undefined, () => doc.current?.save())
  const [isWritten, setWritten] = useState(false)
  const tellWritten = useSteadyHandler(onWritten)
  useEffect(() => {
    if (isWritten && current) tellWritten(current)
  }, [isWritten, current, tellWritten])
  const format = file?.format
  useEffect(() => {
    if (format) track('file_opened', { file_kind: format === 'markdown' ? 'doc' : format })
  }, [format])

  if (!file) return null
  return (
    <>
      <section className="files-viewer" aria-label={file.name}>
        <FileHeader file={file} deletion={isThere ? deletion : undefined} />
        <FileViewer
          file={file}
          comments={comments}
          doc={doc}
          isJustMade={isJustMade}
          onWrite={() => setWritten(true)}
          deleted={isThere ? undefined : (doc) => <DeletedDoc file={file} doc={doc} onGone={onGone} />}
        />
      </section>
      {isThere ? <CommentRail kind={KIND[file.format]} comments={comments} /> : <LeftComments fileId={fileId} />}
    </>
  )
}

function FileHeader({ file, deletion }: { file: ProjectFile; deletion: DeletionProps | undefined }) {
  const { name, format, size, url, updatedBy, updatedAt } = file
  const now = useNow(AGE_TICK_MS)
  const [isDeleting, setDeleting] = useState(false)
  return (
    <header className="files-head">
      <Icon name={KIND[format].icon} size={16} className="hush" />
      <h2 className="cut" title={name}>
        {name}
      </h2>
      <Tag className="files-fact">{KIND[format].label}</Tag>
      {size > 0 && <span className="files-fact small hush">{sizeText(size)}</span>}
      <span className="files-updated cut small hush">
        {updatedBy.name}, {agoText(updatedAt, now)}
      </span>
      {url && (
        <IconButton
          icon="download"
          label="Download"
          onClick={() => window.open(url, '_blank', 'noopener,noreferrer')}
        />
      )}
      {deletion && <IconButton icon="trash" label="Delete file" onClick={() => setDeleting(true)} />}
      {deletion && isDeleting && <DeleteFileDialog file={file} {...deletion} onClose={() => setDeleting(false)} />}
    </header>
  )
}

interface DeleteDialogProps extends DeletionProps {
  file: ProjectFile
  onClose: () => void
}

function DeleteFileDialog({ file: { fileId, name }, afterDeletion, onDelete, onClose }: DeleteDialogProps) {
  const [isConfirmed, setConfirmed] = useState(false)
  const remove = useAct(api.files.delete, { success: `Deleted ${name}` })
  return (
    <ConfirmDialog
      danger
      title={`Delete ${name}?`}
      cancelLabel="Keep it"
      confirmLabel="Delete file"
      returnFocus={isConfirmed ? afterDeletion : undefined}
      onClose={onClose}
      onConfirm={async () => {
        setConfirmed(true)
        onDelete()
        if (await remove({ fileId })) onClose()
      }}
    >
      Permanently deletes this file and all its comments for everyone. This can't be undone.
    </ConfirmDialog>
  )
}
