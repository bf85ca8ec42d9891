import { Button } from '../../components/Button'
import { classes } from '../../components/classes'
import { linkedFileText } from '../../components/work/TaskFilePicker'
import { useNav } from '../../lib/navigation/nav'
import { NO_CAPTURE } from '../../lib/reports/analytics'
import type { TaskDetail } from '../../lib/room/records'

export function TaskFiles({ task: { projectId, projectFiles } }: { task: TaskDetail }) {
  const nav = useNav()
  if (!projectId || projectFiles.length === 0) return null
  return (
    <section className={classes('task-part', NO_CAPTURE)} aria-label="Linked project files">
      <h2>Linked project files</h2>
      <div className="task-linked">
        {projectFiles.map((file) => (
          <Button
            key={file.fileId}
            icon="file"
            onClick={() => nav.go({ name: 'project', projectId, fileId: file.fileId })}
          >
            <span className="cut">{linkedFileText(file)}</span>
          </Button>
        ))}
      </div>
    </section>
  )
}
