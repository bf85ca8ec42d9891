import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { uploadType } from '@varlo/protocol/attachmentRules'
import { type ChangeEvent, useEffect, useRef, useState } from 'react'
import { Button } from '../../components/Button'
import { classes } from '../../components/classes'
import { readStorageId } from '../../components/composer/useUploads'
import { Empty } from '../../components/Empty'
import { Icon } from '../../components/Icon'
import { Row } from '../../components/Row'
import { ViewBoundary } from '../../components/ViewBoundary'
import { openUnsavedTexts } from '../../lib/preferences/unsavedTexts'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { NO_CAPTURE } from '../../lib/reports/analytics'
import type { FileId } from '../../lib/room/records'
import { errorMessage, useToast, useZozuMutation, useZozuQuery } from '../../lib/session'
import { counted } from '../../lib/words/format'
import { DeletedFile } from './DeletedFile'
import { forgetTyping } from './doc/typedAhead'
import { KIND, UPLOAD_ACCEPT } from './fileKinds'
import { useLostDocs } from './lostDocs'
import { NewFileDialog } from './NewFileDialog'
import { OpenFile } from './OpenFile'
import './files.css'

export function FilesView({ projectId, initialFileId }: { projectId: Id<'projects'>; initialFileId?: FileId }) {
  const files = useZozuQuery(api.files.list, { projectId })
  const [chosenId, setChosenId] = useState(initialFileId)
  const choices = useRef(0)
  const [isMaking, setMaking] = useState(false)
  const newButton = useRef<HTMLButtonElement>(null)
  const view = useRef<HTMLDivElement>(null)
  const [madeId, setMadeId] = useState<FileId>()
  const picker = useRef<HTMLInputElement>(null)
  const [upload, isUploading] = useUpload(projectId)

  const { lost, keep, forget } = useLostDocs(projectId, files, chosenId)

  // An editor opens with what is unsaved.
  useEffect(() => void openUnsavedTexts(), [])
  useEffect(() => forgetTyping, [])

  const isNamed = chosenId !== undefined && chosenId === initialFileId
  const isChosen = ({ fileId }: { fileId: FileId }) => fileId === chosenId
  const there = files?.find(isChosen) ?? lost.find(isChosen)
  const [seen, setSeen] = useState(there)
  if (there && (there.fileId !== seen?.fileId || there.name !== seen.name)) setSeen(there)
  const [ownDeletion, setOwnDeletion] = useState<FileId>()
  const deleted = files && !there && seen && isChosen(seen) && seen.fileId !== ownDeletion ? seen : undefined
  const open = there ?? (isNamed || deleted ? undefined : files?.[0])
  // Else a teammate's new file, sorting first, would take the place of the one being read.
  if (open && open.fileId !== chosenId) setChosenId(open.fileId)

  function choose(fileId: FileId | undefined) {
    choices.current++
    setChosenId(fileId)
    setMadeId(undefined)
  }

  async function uploadPicked({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0]
    target.value = ''
    const choicesBefore = choices.current
    const fileId = file && (await upload(file))
    if (fileId && choices.current === choicesBefore) choose(fileId)
  }

  const uploading = {
    icon: 'upload',
    pending: isUploading,
    'aria-disabled': isUploading,
    onClick: () => picker.current?.click(),
  } as const
  return (
    <div className={classes('files', NO_CAPTURE)} ref={view}>
      <nav className="files-list" aria-label="Files">
        <div className="files-head">
          <Button ref={newButton} variant="quiet" icon="plus" onClick={() => setMaking(true)}>
            New
          </Button>
          <Button variant="quiet" {...uploading}>
            {isUploading ? 'Uploading…' : 'Upload'}
          </Button>
          <input
            ref={picker}
            type="file"
            accept={UPLOAD_ACCEPT}
            hidden
            onChange={(event) => void uploadPicked(event)}
          />
        </div>
        <div className="files-rows">
          {files?.length === 0 && lost.length === 0 && <p className="files-note hush">No files yet.</p>}
          {files?.map(({ fileId, name, format, openComments }) => (
            <Row
              key={fileId}
              icon={KIND[format].icon}
              title={name}
              current={fileId === open?.fileId}
              end={openComments > 0 && <CommentCount count={openComments} />}
              onClick={() => choose(fileId)}
            >
              {name}
            </Row>
          ))}
          {lost.map(({ fileId, format, name }) => (
            <Row
              key={fileId}
              icon={KIND[format].icon}
              title={name}
              current={fileId === open?.fileId}
              end={<span className="small hush">Deleted</span>}
              onClick={() => choose(fileId)}
            >
              {name}
            </Row>
          ))}
        </div>
      </nav>
      {open && (
        <div className="files-open">
          <ViewBoundary key={open.fileId}>
            <OpenFile
              fileId={open.fileId}
              isJustMade={open.fileId === madeId}
              lost={lost.find(isChosen)}
              afterDeletion={newButton}
              onWritten={keep}
              onDelete={() => {
                forget(open.fileId)
                setOwnDeletion(open.fileId)
              }}
              onGone={(replacedBy) => {
                forget(open.fileId)
                choose(replacedBy)
              }}
            />
          </ViewBoundary>
        </div>
      )}
      {deleted && <DeletedFile key={deleted.fileId} file={deleted} />}
      {files && !open && !deleted && (
        <Empty
          action={
            <>
              <Button variant="primary" icon="plus" onClick={() => setMaking(true)}>
                New doc or canvas
              </Button>
              <Button {...uploading}>{isUploading ? 'Uploading…' : 'Upload a PDF or image'}</Button>
            </>
          }
        >
          {isNamed ? 'This file is no longer in this project.' : 'No file open.'}
        </Empty>
      )}
      {isMaking && (
        <NewFileDialog
          projectId={projectId}
          view={view}
          onClose={() => setMaking(false)}
          onCreated={(fileId) => {
            setMaking(false)
            choose(fileId)
            setMadeId(fileId)
          }}
        />
      )}
    </div>
  )
}

function CommentCount({ count }: { count: number }) {
  return (
    <span className="files-count small hush" title={counted(count, 'open comment')}>
      <Icon name="comment" size={12} />
      {count}
    </span>
  )
}

/** One at a time. It resolves to nothing when it failed, or was left out. */
function useUpload(projectId: Id<'projects'>) {
  const askForPlace = useZozuMutation(api.files.uploadUrl)
  const addUpload = useZozuMutation(api.files.addUpload)
  const [alone, isUploading] = useOneAtATime()
  const { show } = useToast()

  async function upload(file: File): Promise<FileId | undefined> {
    try {
      const { uploadUrl, uploadId } = await askForPlace({})
      const response = await fetch(uploadUrl, {
        method: 'POST',
        headers: { 'Content-Type': uploadType(file) },
        body: file,
      })
      if (!response.ok) throw new Error(`The upload failed (${response.status}).`)
      const storageId = readStorageId(await response.json())
      const { fileId } = await addUpload({ projectId, name: file.name, uploadId, storageId })
      show(`Uploaded ${file.name}`, true)
      return fileId
    } catch (error) {
      show(errorMessage(error))
      return undefined
    }
  }

  return [(file: File) => alone(() => upload(file)), isUploading] as const
}
