import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { useIsShown } from '../../lib/react/isShown'
import type { TaskChoice, UnfiledRun } from '../../lib/room/records'
import { useAct, useSoftZozuQuery, useZozuQuery } from '../../lib/session'
import { runLabel, runTitle } from '../../lib/words/format'
import { Choice } from '../Choice'
import { Dialog } from '../Dialog'
import { Field } from '../Field'
import { Input } from '../Input'
import { Picker } from '../Picker'
import { DialogButtons } from './DialogButtons'
import { OnMachine } from './OnMachine'
import { ProjectPicker } from './ProjectPicker'

const WAYS = [
  { value: 'existing', label: 'Existing task' },
  { value: 'new', label: 'New task' },
] as const

const PROJECT_GONE = 'Project no longer available. Choose another or No project.'

interface FileRunDialogProps {
  run: UnfiledRun
  onClose: () => void
  /** Told after the dialog has closed. */
  onFiled?: () => void
}

/** Files a run under an open task, or under a new one. */
export function FileRunDialog(props: FileRunDialogProps) {
  return <FileForm key={props.run.runId} {...props} />
}

function FileForm({ run, onClose, onFiled }: FileRunDialogProps) {
  const isShown = useIsShown()
  const fileRun = useAct(api.runs.file, { success: 'Filed' })
  const [way, setWay] = useState<'existing' | 'new'>('existing')
  const [pickedTaskId, setTaskId] = useState<Id<'tasks'>>()
  const [title, setTitle] = useState(runTitle(run))
  const [projectId, setProjectId] = useState(run.suggestedProjects[0]?.projectId)
  const tasks = useSoftZozuQuery(api.tasks.openChoices, way === 'existing' ? {} : 'skip', null)
  const projects = useZozuQuery(api.projects.list, way === 'new' ? {} : 'skip')

  const taskId = tasks?.find((task) => task.taskId === pickedTaskId)?.taskId
  const isProjectKnown = !projectId || projects?.some((project) => project.projectId === projectId)
  const isComplete = way === 'existing' ? taskId : title.trim() && isProjectKnown

  async function file() {
    const filing = way === 'existing' ? { taskId } : { newTask: { title, projectId } }
    const isFiled = await fileRun({ runId: run.runId, ...filing })
    if (!isFiled || !isShown.current) return
    onClose()
    onFiled?.()
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={!isComplete} onClick={file}>
      File run
    </DialogButtons>
  )

  return (
    <Dialog title="File run under a task" onClose={onClose} footer={footer}>
      <p className="soft">
        {runTitle(run)} with {runLabel(run)}
        <OnMachine machine={run.machine} />
      </p>
      <div>
        <Choice aria-label="Which task" value={way} options={WAYS} onChange={setWay} />
      </div>
      {way === 'existing' ? (
        <Field label="Task">
          <Picker
            value={taskId}
            options={tasks?.map((task) => ({ value: task.taskId, label: task.title })) ?? []}
            placeholder={taskPlaceholder(tasks)}
            disabled={!tasks?.length}
            onChange={setTaskId}
          />
        </Field>
      ) : (
        <>
          <Field label="Task title">
            <Input value={title} onChange={(event) => setTitle(event.target.value)} />
          </Field>
          <Field label="Project" help={projects && !isProjectKnown ? PROJECT_GONE : "You'll own the new task."}>
            <ProjectPicker projects={projects} value={projectId} onChange={setProjectId} />
          </Field>
        </>
      )}
    </Dialog>
  )
}

function taskPlaceholder(tasks: TaskChoice[] | null | undefined): string {
  if (tasks === null) return 'Couldn’t load tasks'
  if (!tasks) return 'Loading tasks'
  return tasks.length > 0 ? 'Choose a task' : 'No open tasks'
}
