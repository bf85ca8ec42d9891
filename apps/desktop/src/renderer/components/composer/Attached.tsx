import type { MouseEvent } from 'react'
import { Icon } from '../Icon'
import type { MentionRef } from '../TaskPicker'
import { AttachedChip, PendingFileChips, PendingFileErrors } from './PendingFiles'
import type { Uploads } from './useUploads'

interface AttachedProps {
  refs?: MentionRef[]
  onRefs?: (refs: MentionRef[]) => void
  uploads: Uploads
  fileNote?: string
  onRemoved: (event: MouseEvent) => void
}

/** The tasks, runs and files that go with a message. */
export function Attached({ refs = [], onRefs, uploads, fileNote, onRemoved }: AttachedProps) {
  const hasFiles = uploads.pending.some(({ status }) => status !== 'failed')

  function removeRef(removed: MentionRef, event: MouseEvent) {
    onRefs?.(refs.filter((ref) => ref !== removed))
    onRemoved(event)
  }

  function removeFile(key: string, event: MouseEvent) {
    uploads.removeFile(key)
    onRemoved(event)
  }

  return (
    <>
      {(refs.length > 0 || hasFiles) && (
        <ul className="composer-chips" aria-label="Attached to this message">
          {refs.map((ref) => (
            <AttachedChip key={ref.id} name={ref.label} onRemove={(event) => removeRef(ref, event)}>
              <Icon name={ref.kind === 'task' ? 'board' : 'terminal'} />
              <span className="cut">{ref.label}</span>
            </AttachedChip>
          ))}
          <PendingFileChips pending={uploads.pending} onRemove={removeFile} />
        </ul>
      )}
      {hasFiles && fileNote && <p className="composer-note">{fileNote}</p>}
      <PendingFileErrors pending={uploads.pending} onRemove={removeFile} />
    </>
  )
}
