import { TaskPicker } from '../../components/TaskPicker'
import { useShellDialogs } from '../../lib/navigation/shellDialogs'
import type { AgentId } from '../../lib/room/records'

interface PickTaskProps {
  agentId: AgentId
  anchor: HTMLElement
  onClose: () => void
}

/** The menu of a roster agent. A pick leads on to the start dialog. */
export function PickTaskForAgent({ agentId, anchor, onClose }: PickTaskProps) {
  const { setDialog } = useShellDialogs()
  return (
    <TaskPicker
      title="Give it a task"
      empty="No open tasks"
      runs={false}
      focus
      anchor={anchor}
      side="bottom"
      onClose={() => {
        anchor.focus()
        onClose()
      }}
      onPick={(_, { taskId, projectId }) => {
        anchor.focus()
        setDialog({ name: 'giveTask', taskId, projectId, agentId })
      }}
    />
  )
}
