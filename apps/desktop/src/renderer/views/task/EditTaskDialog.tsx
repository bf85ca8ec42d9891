import { api } from '@varlo/backend/api'
import { useRef, useState } from 'react'
import { Button } from '../../components/Button'
import { Dialog } from '../../components/Dialog'
import { Field } from '../../components/Field'
import { Input, TextArea } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { DialogButtons } from '../../components/work/DialogButtons'
import { TaskFilePicker } from '../../components/work/TaskFilePicker'
import { useIsShown } from '../../lib/react/isShown'
import type { LinkedFile, TaskDetail } from '../../lib/room/records'
import { useActOnce, useToast } from '../../lib/session'

// A double press must not replace what it has just brought up.
const READING_MS = 700

export function EditTaskDialog({ task, onClose }: { task: TaskDetail; onClose: () => void }) {
  const isShown = useIsShown()
  const { show } = useToast()
  const [update, isSaving] = useActOnce(api.tasks.update)
  const title = useText(task.title)
  const description = useText(task.description ?? '')
  const [links, setLinks] = useState(() => linksOf(task))
  // Only the files go: a teammate who moves the task mustn't take the words away.
  if (links.projectId !== task.projectId) setLinks(linksOf(task))
  const isBlank = !title.text.trim()
  const hasChanges = Boolean(title.changed || description.changed || links.files !== links.before)
  const comparedAt = useRef(Number.NEGATIVE_INFINITY)

  async function save() {
    if (isBlank || performance.now() - comparedAt.current < READING_MS) return
    const answer = await update({
      taskId: task.taskId,
      title: title.changed?.text.trim(),
      description: description.changed?.text,
      before: { title: title.changed?.before, description: description.changed?.before },
      addProjectFileIds: idsMissingFrom(links.before, links.files),
      removeProjectFileIds: idsMissingFrom(links.files, links.before),
    })
    if (!answer) return
    if (answer !== true) {
      comparedAt.current = performance.now()
      title.compareWith(answer.changed.title)
      description.compareWith(answer.changed.description)
      return
    }
    show('Task saved', true)
    if (isShown.current) onClose()
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={isBlank} pending={isSaving} pendingText="Saving" onClick={save}>
      Save task
    </DialogButtons>
  )

  return (
    <Dialog title="Edit task" onClose={onClose} staysOpen={hasChanges} footer={footer}>
      <Field label="Title">
        <Input value={title.text} onChange={(event) => title.write(event.target.value)} onEnter={save} />
      </Field>
      <TheirText text={title} what="title" />
      <Field label="Description">
        <TextArea
          rows={5}
          placeholder="What done looks like"
          value={description.text}
          onChange={(event) => description.write(event.target.value)}
        />
      </Field>
      <TheirText text={description} what="description" />
      {task.projectId && (
        <TaskFilePicker
          projectId={task.projectId}
          files={links.files}
          onChange={(files) => setLinks({ ...links, files })}
        />
      )}
    </Dialog>
  )
}

interface Change {
  text: string
  /** What stood there when the person began, or as they were last shown it. */
  before: string
  /** A teammate's, for which this one wasn't saved. */
  theirs?: string
}

/** One text of the task. Until the person changes it, it follows the room's. */
function useText(now: string) {
  const [change, setChange] = useState<Change>()
  return {
    text: change?.text ?? now,
    changed: change && change.text !== change.before ? change : undefined,
    theirs: change?.theirs,
    write: (text: string) => setChange({ before: now, ...change, text }),
    compareWith(theirs: string | undefined) {
      if (theirs !== undefined) setChange((mine) => mine && { ...mine, before: theirs, theirs })
    },
    takeTheirs: () => setChange(undefined),
  }
}

function TheirText({ text: { theirs, takeTheirs }, what }: { text: ReturnType<typeof useText>; what: string }) {
  if (theirs === undefined) return null
  return (
    <Notice tone="waiting" role="alert" className="task-theirs">
      <p>A teammate has changed the {what} meanwhile, so nothing is saved yet. Theirs:</p>
      <blockquote dir="auto">{theirs || <span className="hush">Empty</span>}</blockquote>
      <div>
        <span className="small hush grow">Save task replaces it with yours.</span>
        <Button small onClick={takeTheirs}>
          Use theirs
        </Button>
      </div>
    </Notice>
  )
}

function linksOf({ projectId, projectFiles }: TaskDetail) {
  return { projectId, before: projectFiles, files: projectFiles }
}

/** Only the differences are sent, so that a file which a teammate linked meanwhile stays. */
function idsMissingFrom(known: LinkedFile[], files: LinkedFile[]) {
  const ids = files.map(({ fileId }) => fileId).filter((fileId) => !known.some((file) => file.fileId === fileId))
  return ids.length > 0 ? ids : undefined
}
