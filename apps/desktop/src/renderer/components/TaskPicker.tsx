import { Menu as Base } from '@base-ui/react/menu'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { TaskChoice } from '../lib/room/records'
import { useSoftZozuQuery } from '../lib/session'
import { runLabel } from '../lib/words/format'
import { MenuGroup, MenuItem } from './Menu'
import { type Placement, positionerProps } from './placement'
import './TaskPicker.css'

export type MentionRef =
  { kind: 'task'; id: Id<'tasks'>; label: string } | { kind: 'run'; id: Id<'runs'>; label: string }

type ListedTask = TaskChoice & { runs?: { runId: Id<'runs'>; harness: string }[] }

interface TaskPickerProps extends Placement {
  title: string
  /** Shown when no task is open. */
  empty: string
  /** Lists each task's runs under it. */
  runs?: boolean
  /** Puts the keyboard on the first entry once there is one. */
  focus?: boolean
  /** The owner stops drawing it, here and after a pick, and decides where the focus goes. */
  onClose: () => void
  onPick: (picked: MentionRef, task: TaskChoice) => void
}

/** A menu of the team's open tasks, above its `anchor` unless told otherwise. Open for as long as it is drawn. */
export function TaskPicker({ title, empty, runs = true, focus, onClose, onPick, ...place }: TaskPickerProps) {
  const withRuns = useSoftZozuQuery(api.tasks.mentionChoices, runs ? {} : 'skip', null)
  const alone = useSoftZozuQuery(api.tasks.openChoices, runs ? 'skip' : {}, null)
  const tasks: ListedTask[] | null | undefined = runs ? withRuns : alone
  const [menu, setMenu] = useState<HTMLElement | null>(null)
  const hasEntries = Boolean(tasks?.length)
  const hasPointerMoved = useRef(false)

  useEffect(() => {
    if (focus && hasEntries && menu) entriesOf(menu)[0]?.focus({ preventScroll: true })
  }, [focus, hasEntries, menu])

  // The kit focuses the menu itself as it opens, which may be after the tasks have come.
  function passFocusOn({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (focus && target === currentTarget && !hasPointerMoved.current) entriesOf(currentTarget)[0]?.focus()
  }

  // After the kit's own handling of the click, which focuses the entry and so would undo the owner's focus.
  const pick = (picked: MentionRef, task: TaskChoice) => queueMicrotask(() => onPick(picked, task))

  function takeKey(event: KeyboardEvent<HTMLElement>) {
    if (!['Tab', 'PageUp', 'PageDown'].includes(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Tab') return onClose()
    entriesOf(event.currentTarget)
      .at(event.key === 'PageUp' ? 0 : -1)
      ?.focus()
  }

  return (
    <Base.Root open modal={false} onOpenChange={(_open, { reason }) => isDismissal(reason) && onClose()}>
      <Base.Portal>
        <Base.Positioner {...positionerProps({ side: 'top', offset: 6, ...place })}>
          <Base.Popup
            ref={setMenu}
            className="menu task-picker"
            data-slot="menu-content"
            aria-label={title}
            finalFocus={false}
            onKeyDownCapture={takeKey}
            onFocus={passFocusOn}
            onPointerMove={() => {
              hasPointerMoved.current = true
            }}
          >
            <MenuGroup label={title}>
              {!hasEntries && (
                <p className="task-picker-note" role="status">
                  {tasks === null ? 'Couldn’t load tasks' : tasks ? empty : 'Loading tasks'}
                </p>
              )}
              {tasks?.map((task) => (
                <TaskEntries key={task.taskId} task={task} onPick={(picked) => pick(picked, task)} />
              ))}
            </MenuGroup>
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}

function entriesOf(menu: HTMLElement): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')]
}

function isDismissal(reason: string): boolean {
  return reason === 'escape-key' || reason === 'outside-press'
}

function TaskEntries({ task, onPick }: { task: ListedTask; onPick: (picked: MentionRef) => void }) {
  return (
    <>
      <MenuItem icon="board" onClick={() => onPick({ kind: 'task', id: task.taskId, label: task.title })}>
        <span className="cut" title={task.title}>
          {task.title}
        </span>
      </MenuItem>
      {task.runs?.map((run) => {
        const label = `${runLabel(run)} run`
        return (
          <MenuItem key={run.runId} icon="terminal" onClick={() => onPick({ kind: 'run', id: run.runId, label })}>
            {label}
          </MenuItem>
        )
      })}
    </>
  )
}
