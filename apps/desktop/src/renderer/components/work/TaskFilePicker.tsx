import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { MAX_TASK_FILES } from '@varlo/backend/lib/fileRules'
import { useRef, useState } from 'react'
import { fileSize } from '../../lib/chat'
import { NO_CAPTURE } from '../../lib/reports/analytics'
import type { LinkedFile } from '../../lib/room/records'
import { useZozuQuery } from '../../lib/session'
import { Button } from '../Button'
import { classes } from '../classes'
import { Field } from '../Field'
import { Input } from '../Input'
import { Row } from '../Row'
import './TaskFilePicker.css'

interface TaskFilePickerProps {
  projectId: Id<'projects'>
  files: LinkedFile[]
  onChange: (files: LinkedFile[]) => void
}

export function linkedFileText({ name, size }: LinkedFile): string {
  return `${name} (${fileSize(size)})`
}

export function TaskFilePicker({ projectId, files, onChange }: TaskFilePickerProps) {
  const [isOpen, setOpen] = useState(false)
  const toggle = useRef<HTMLButtonElement>(null)

  function unlink(file: LinkedFile) {
    toggle.current?.focus()
    onChange(files.filter((other) => other !== file))
  }

  return (
    <section className={classes('task-files', NO_CAPTURE)} aria-label="Linked project files">
      <p className="label">Linked project files</p>
      {files.map((file) => (
        <div key={file.fileId} className="task-file">
          <span className="grow cut">{linkedFileText(file)}</span>
          <Button small variant="quiet" flush="end" aria-label={`Unlink ${file.name}`} onClick={() => unlink(file)}>
            Unlink
          </Button>
        </div>
      ))}
      <Button ref={toggle} icon="link" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? 'Hide project files' : 'Link a project file'}
      </Button>
      {isOpen && <Chooser projectId={projectId} files={files} onChange={onChange} />}
    </section>
  )
}

function Chooser({ projectId, files, onChange }: TaskFilePickerProps) {
  const [prefix, setPrefix] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const choices = useZozuQuery(api.tasks.projectFileChoices, { projectId, prefix })
  const isFull = files.length >= MAX_TASK_FILES

  function link(file: LinkedFile) {
    field.current?.focus()
    onChange([...files, file])
  }

  function status(): string | undefined {
    if (isFull) return `Up to ${MAX_TASK_FILES} files per task.`
    if (!choices) return 'Loading project files…'
    if (choices.files.length === 0) return 'No matching project files.'
    if (choices.more) return 'Showing the first 10 matches. Type more of the name to narrow them down.'
  }

  return (
    <>
      <Field label="File name starts with" help="Linking doesn't change file permissions.">
        <Input ref={field} value={prefix} onChange={(event) => setPrefix(event.target.value)} />
      </Field>
      <div>
        {choices?.files.map((file) => {
          const isLinked = files.some(({ fileId }) => fileId === file.fileId)
          return (
            <Row
              key={file.fileId}
              icon={isLinked ? 'tick' : 'plus'}
              disabled={isLinked || isFull}
              onClick={() => link(file)}
            >
              {isLinked ? 'Linked' : 'Link'}: {linkedFileText(file)}
            </Row>
          )
        })}
        <p className="help" role="status">
          {status()}
        </p>
      </div>
    </>
  )
}
