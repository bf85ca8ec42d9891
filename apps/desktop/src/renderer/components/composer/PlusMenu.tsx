import { type ChangeEvent, type RefObject, useRef, useState } from 'react'
import { IconButton } from '../IconButton'
import { Menu, MenuItem } from '../Menu'
import { type MentionRef, TaskPicker } from '../TaskPicker'

interface PlusMenuProps {
  isMarkdown: boolean
  onFiles: (files: File[]) => void
  onMention: (picked: MentionRef) => void
  onSwitchFormat: () => void
  /** The text box, where the person goes on writing. */
  input: RefObject<HTMLElement | null>
}

export function PlusMenu({ isMarkdown, onFiles, onMention, onSwitchFormat, input }: PlusMenuProps) {
  const button = useRef<HTMLButtonElement>(null)
  const chooser = useRef<HTMLInputElement>(null)
  const closedBy = useRef('')
  const [isPickingTask, setPickingTask] = useState(false)

  function takeFiles({ target }: ChangeEvent<HTMLInputElement>) {
    onFiles([...(target.files ?? [])])
    // Or choosing the same file again would change nothing.
    target.value = ''
  }

  function focusAfterMenu() {
    if (closedBy.current !== 'item-press') return true
    return !isPickingTask && input.current
  }

  function closeTasks() {
    setPickingTask(false)
    input.current?.focus()
  }

  return (
    <>
      <Menu
        side="top"
        offset={6}
        onOpenChange={(_open, { reason }) => {
          closedBy.current = reason
        }}
        finalFocus={focusAfterMenu}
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
