import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Dialog } from '../../components/Dialog'
import { Field } from '../../components/Field'
import { Input, TextArea } from '../../components/Input'
import { DialogButtons } from '../../components/work/DialogButtons'
import { TaskFilePicker } from '../../components/work/TaskFilePicker'
import { useIsShown } from '../../lib/react/isShown'
import type { LinkedFile, TaskDetail } from '../../lib/room/records'
import { useActOnce } from '../../lib/session'

export function EditTaskDialog({ task, onClose }: { task: TaskDetail; onClose: () => void }) {
  const isShown = useIsShown()
  const [update, isSaving] = useActOnce(api.tasks.update, { success: 'Task saved' })
  const [title, setTitle] = useState(task.title)
  const [description, setDescription] = useState(task.description ?? '')
  const [firstFiles] = useState(task.projectFiles)
  const [files, setFiles] = useState(firstFiles)

  async function save() {
    if (!title.trim()) return
    const links = {
      addProjectFileIds: idsMissingFrom(firstFiles, files),
      removeProjectFileIds: idsMissingFrom(files, firstFiles),
    }
    const isSaved = await update({ taskId: task.taskId, title: title.trim(), description, ...links })
    if (isSaved && isShown.current) onClose()
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={!title.trim()} pending={isSaving} pendingText="Saving" onClick={save}>
      Save task
    </DialogButtons>
  )

  return (
    <Dialog title="Edit task" onClose={onClose} footer={footer}>
      <Field label="Title">
        <Input value={title} onChange={(event) => setTitle(event.target.value)} onEnter={save} />
      </Field>
      <Field label="Description">
        <TextArea
          rows={5}
          placeholder="What done looks like"
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
      </Field>
      {task.projectId && <TaskFilePicker projectId={task.projectId} files={files} onChange={setFiles} />}
    </Dialog>
  )
}

/** Only the differences are sent, so that a file which a teammate linked meanwhile stays. */
function idsMissingFrom(known: LinkedFile[], files: LinkedFile[]) {
  const ids = files.map(({ fileId }) => fileId).filter((fileId) => !known.some((file) => file.fileId === fileId))
  return ids.length > 0 ? ids : undefined
}
