import { type ChangeEvent, useRef, useState } from 'react'
import { IconButton } from '../IconButton'
import { Menu, MenuItem } from '../Menu'
import { type MentionRef, TaskPicker } from '../TaskPicker'

interface PlusMenuProps {
  isMarkdown: boolean
  onFiles: (files: File[]) => void
  onMention: (picked: MentionRef) => void
  onSwitchFormat: () => void
  /** The person is back to writing. */
  onDone: () => void
}

export function PlusMenu({ isMarkdown, onFiles, onMention, onSwitchFormat, onDone }: PlusMenuProps) {
  const button = useRef<HTMLButtonElement>(null)
  const chooser = useRef<HTMLInputElement>(null)
  const wasEscaped = useRef(false)
  const [isPickingTask, setPickingTask] = useState(false)

  function takeFiles({ target }: ChangeEvent<HTMLInputElement>) {
    onFiles([...(target.files ?? [])])
    // Or choosing the same file again would change nothing.
    target.value = ''
    onDone()
  }

  function closeTasks() {
    setPickingTask(false)
    onDone()
  }

  return (
    <>
      <Menu
        side="top"
        offset={6}
        onOpenChange={(_open, { reason }) => {
          wasEscaped.current = reason === 'escape-key'
        }}
        finalFocus={() => wasEscaped.current}
        trigger={
          <IconButton
            ref={button}
            icon="plus"
            label="More: attach files, mention a task or run, post an HTML page"
            hint="Attach, mention a task, post HTML"
          />
        }
      >
        <MenuItem icon="paperclip" onClick={() => chooser.current?.click()}>
          Attach files
        </MenuItem>
        <MenuItem icon="board" onClick={() => setPickingTask(true)}>
          Mention a task or run
        </MenuItem>
        <MenuItem icon="doc" onClick={onSwitchFormat}>
          {isMarkdown ? 'Post an HTML page' : 'Back to Markdown'}
        </MenuItem>
      </Menu>
      {isPickingTask && (
        <TaskPicker
          title="Mention a task or run"
          empty="No tasks yet."
          focus
          anchor={button.current}
          onClose={closeTasks}
          onPick={(picked) => {
            onMention(picked)
            closeTasks()
          }}
        />
      )}
      <input ref={chooser} type="file" multiple hidden aria-label="Attach files" onChange={takeFiles} />
    </>
  )
}
