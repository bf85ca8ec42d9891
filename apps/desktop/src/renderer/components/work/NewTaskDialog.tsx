import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { useIsShown } from '../../lib/react/isShown'
import type { LinkedFile } from '../../lib/room/records'
import { useActOnce, useZozuQuery } from '../../lib/session'
import { Dialog } from '../Dialog'
import { Field } from '../Field'
import { Input, TextArea } from '../Input'
import { DialogButtons } from './DialogButtons'
import { ProjectPicker } from './ProjectPicker'
import { TaskFilePicker } from './TaskFilePicker'
import { useUnsentTask } from './useUnsentTask'

interface NewTaskDialogProps {
  projectId?: Id<'projects'>
  /** Lets the person pick another project than `projectId`. */
  chooseProject?: boolean
  firstTitle?: string
  firstDescription?: string
  onClose: () => void
  /** The opener closes the dialog and opens the task. */
  onCreated: (taskId: Id<'tasks'>) => void
}

export function NewTaskDialog({
  chooseProject,
  firstTitle = '',
  firstDescription = '',
  onClose,
  onCreated,
  ...given
}: NewTaskDialogProps) {
  const isShown = useIsShown()
  const [createTask, isBusy] = useActOnce(api.tasks.create)
  const projects = useZozuQuery(api.projects.list, chooseProject ? {} : 'skip')
  const unsent = useUnsentTask({ title: firstTitle, description: firstDescription, projectId: given.projectId })
  const { title, description } = unsent.task
  const projectId = chooseProject ? unsent.task.projectId : given.projectId
  const [files, setFiles] = useState<LinkedFile[]>([])

  function changeProject(next: typeof projectId) {
    if (next !== projectId) setFiles([])
    unsent.change({ projectId: next })
  }

  async function create() {
    if (!title.trim()) return
    const projectFileIds = files.length > 0 ? files.map(({ fileId }) => fileId) : undefined
    const task = { title, projectId, projectFileIds, description: description.trim() ? description : undefined }
    const taskId = await unsent.send(task, (idempotencyKey) => createTask({ ...task, idempotencyKey }))
    if (taskId && isShown.current) onCreated(taskId)
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={!title.trim()} pending={isBusy} onClick={create}>
      Create task
    </DialogButtons>
  )

  return (
    <Dialog title="New task" onClose={onClose} footer={footer}>
      <Field label="Title">
        <Input value={title} onChange={(event) => unsent.change({ title: event.target.value })} onEnter={create} />
      </Field>
      {chooseProject && (
        <Field label="Project">
          <ProjectPicker projects={projects} value={projectId} onChange={changeProject} />
        </Field>
      )}
      <Field label="Description" help="You own this task. Start a run whenever you're ready.">
        <TextArea
          rows={4}
          value={description}
          onChange={(event) => unsent.change({ description: event.target.value })}
        />
      </Field>
      {projectId && <TaskFilePicker key={projectId} projectId={projectId} files={files} onChange={setFiles} />}
    </Dialog>
  )
}
