import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Dialog } from '../../components/Dialog'
import { Field } from '../../components/Field'
import { Input, TextArea } from '../../components/Input'
import { DialogButtons } from '../../components/work/DialogButtons'
import { useDialogLifetime } from '../../lib/drawing/dialogLifetime'
import type { TaskDetail } from '../../lib/room/records'
import { useAct } from '../../lib/session'

export function EditTaskDialog({ task, onClose }: { task: TaskDetail; onClose: () => void }) {
  const isShown = useDialogLifetime()
  const update = useAct(api.tasks.update, { success: 'Task saved' })
  const [title, setTitle] = useState(task.title)
  const [description, setDescription] = useState(task.description ?? '')

  async function save() {
    const isSaved = await update({ taskId: task.taskId, title: title.trim(), description })
    if (isSaved && isShown.current) onClose()
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={!title.trim()} pendingText="Saving" onClick={save}>
      Save task
    </DialogButtons>
  )

  return (
    <Dialog title="Edit task" onClose={onClose} footer={footer}>
      <Field label="Title">
        <Input value={title} onChange={(event) => setTitle(event.target.value)} />
      </Field>
      <Field label="Description">
        <TextArea
          rows={5}
          placeholder="What done looks like"
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
      </Field>
    </Dialog>
  )
}
