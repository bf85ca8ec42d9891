import { NewProjectDialog } from '../../components/work/NewProjectDialog'
import { NewTaskDialog } from '../../components/work/NewTaskDialog'
import { useNav } from '../../lib/navigation/nav'

// The sidebar's two dialogs. Each leads to what it has made.

export function NewTask({ onClose }: { onClose: () => void }) {
  const nav = useNav()
  return (
    <NewTaskDialog
      chooseProject
      onClose={onClose}
      onCreated={(taskId) => {
        onClose()
        nav.openTask(taskId)
      }}
    />
  )
}

export function NewProject({ onClose }: { onClose: () => void }) {
  const nav = useNav()
  return (
    <NewProjectDialog
      onClose={onClose}
      onCreated={(projectId) => {
        onClose()
        nav.go({ name: 'project', projectId })
      }}
    />
  )
}
