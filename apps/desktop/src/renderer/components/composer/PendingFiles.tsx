import type { MouseEvent, ReactNode } from 'react'
import { fileSize, shortName } from '../../lib/chat'
import { Icon } from '../Icon'
import { IconButton } from '../IconButton'
import { StateIcon } from '../StateIcon'
import type { PendingFile } from './useUploads'
import './Composer.css'

interface PendingFilesProps {
  pending: PendingFile[]
  onRemove: (key: string, event: MouseEvent) => void
}

interface AttachedChipProps {
  name: string
  isBusy?: boolean
  onRemove: (event: MouseEvent) => void
  children: ReactNode
}

/** Items for the box's own `<ul className="composer-chips">`. */
export function PendingFileChips({ pending, onRemove }: PendingFilesProps) {
  return pending
    .filter(({ status }) => status !== 'failed')
    .map((file) => (
      <AttachedChip
        key={file.key}
        name={file.name}
        isBusy={file.status === 'uploading'}
        onRemove={(event) => onRemove(file.key, event)}
      >
        <FileMark file={file} />
        <span className="cut">{shortName(file.name)}</span>
        <span className="hush">{file.status === 'uploading' ? 'Uploading' : fileSize(file.size)}</span>
      </AttachedChip>
    ))
}

export function PendingFileErrors({ pending, onRemove }: PendingFilesProps) {
  return pending
    .filter((file) => file.status === 'failed')
    .map(({ key, name, error }) => (
      <p key={key} className="composer-note bad" role="alert">
        <Icon name="alert" />
        <span className="grow">{error}</span>
        <IconButton
          small
          icon="close"
          label={`Dismiss the note about ${name}`}
          onClick={(event) => onRemove(key, event)}
        />
      </p>
    ))
}

export function AttachedChip({ name, isBusy, onRemove, children }: AttachedChipProps) {
  return (
    <li className="composer-chip" title={name} aria-busy={isBusy}>
      {children}
      <IconButton small icon="close" label={`Remove ${name}`} onClick={onRemove} />
    </li>
  )
}

function FileMark({ file: { thumb, status } }: { file: PendingFile }) {
  if (thumb) return <img src={thumb} alt="" />
  return status === 'uploading' ? <StateIcon state="working" label="" /> : <Icon name="file" />
}
