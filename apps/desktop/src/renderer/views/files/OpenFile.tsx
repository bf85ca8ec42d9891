import { api } from '@varlo/backend/api'
import { useEffect, useRef, useState } from 'react'
import { Tag } from '../../components/Chip'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import type { FocusTarget } from '../../components/useReturnFocus'
import { useNow } from '../../lib/react/useNow'
import { track } from '../../lib/reports/analytics'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { useAct, useZozuQuery } from '../../lib/session'
import { agoText } from '../../lib/words/format'
import { CommentRail } from './comments/CommentRail'
import { useComments } from './comments/useComments'
import type { DocHandle } from './doc/DocViewer'
import { FileViewer } from './FileViewer'
import { KIND, sizeText } from './fileKinds'

const AGE_TICK_MS = 30_000

interface FileProps {
  file: ProjectFile
  /** What takes the focus when the file's own buttons have gone. */
  afterDeletion: FocusTarget
}

/** The viewer and the comments of one file. Another file needs another of these. */
export function OpenFile({ fileId, afterDeletion }: { fileId: FileId; afterDeletion: FocusTarget }) {
  const file = useZozuQuery(api.files.get, { fileId })
  const doc = useRef<DocHandle>(null)
  const comments = useComments(fileId, () => doc.current?.save())
  const format = file?.format
  useEffect(() => {
    if (format) track('file_opened', { file_kind: format === 'markdown' ? 'doc' : format })
  }, [format])

  if (!file) return null
  return (
    <>
      <section className="files-viewer" aria-label={file.name}>
        <FileHeader file={file} afterDeletion={afterDeletion} />
        <FileViewer file={file} comments={comments} doc={doc} />
      </section>
      <CommentRail kind={KIND[file.format]} comments={comments} />
    </>
  )
}

function FileHeader({ file, afterDeletion }: FileProps) {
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
      <IconButton icon="trash" label="Delete file" onClick={() => setDeleting(true)} />
      {isDeleting && <DeleteFileDialog file={file} afterDeletion={afterDeletion} onClose={() => setDeleting(false)} />}
    </header>
  )
}

function DeleteFileDialog({ file: { fileId, name }, afterDeletion, onClose }: FileProps & { onClose: () => void }) {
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
        if (await remove({ fileId })) onClose()
      }}
    >
      Permanently deletes this file and all its comments for everyone. This can't be undone.
    </ConfirmDialog>
  )
}
