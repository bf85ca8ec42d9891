import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { IconButton } from '../../components/IconButton'
import { Tabs } from '../../components/Tabs'
import { TitleRow } from '../../components/TitleRow'
import { NewTaskDialog } from '../../components/work/NewTaskDialog'
import { useNav } from '../../lib/navigation/nav'
import { useZozuQuery } from '../../lib/session'
import { onDemand } from '../onDemand'
import { Board } from './Board'
import { ReposDialog } from './ReposDialog'
import './project.css'

const FilesView = onDemand(async () => (await import('../files/FilesView')).FilesView)

const TABS = [
  { value: 'tasks', label: 'Tasks' },
  { value: 'files', label: 'Files' },
] as const

interface ProjectViewProps {
  projectId?: Id<'projects'>
  fileId?: Id<'files'>
}

/** One project's tasks and files; without a project, the team's tasks that have none. */
export function ProjectView({ opening, ...route }: ProjectViewProps & { opening?: number }) {
  return <ProjectPage key={opening} {...route} />
}

function ProjectPage({ projectId, fileId }: ProjectViewProps) {
  const [tab, setTab] = useState<'tasks' | 'files'>(fileId ? 'files' : 'tasks')
  const nav = useNav()
  const project = useZozuQuery(api.projects.list, {})?.find((one) => one.projectId === projectId)
  const [isMine, setMine] = useState(false)
  // Here, so that a visit to Files changes nothing.
  const [isHistoryShown, setHistoryShown] = useState(false)
  const [dialog, setDialog] = useState<'newTask' | 'repos'>()
  const closeDialog = () => setDialog(undefined)
  const newTask = () => setDialog('newTask')
  const title = projectId ? (project?.name ?? 'Project') : 'No project'

  function openCreated(taskId: Id<'tasks'>) {
    closeDialog()
    nav.openTask(taskId)
  }

  return (
    <>
      <TitleRow
        title={<span title={title}>{title}</span>}
        beside={
          projectId ? (
            <Tabs aria-label="Project" value={tab} options={TABS} onChange={setTab} />
          ) : (
            <span className="hush cut">Tasks without a project</span>
          )
        }
      >
        {project && (
          <IconButton
            icon="hash"
            label="Channel"
            onClick={() => nav.go({ name: 'channel', channelId: project.channelId })}
          />
        )}
        {projectId && (
          <IconButton
            icon="layers"
            label="Repositories"
            hint={project?.repos.length ? `Repositories (${project.repos.length})` : undefined}
            onClick={() => setDialog('repos')}
          />
        )}
        {tab === 'tasks' && (
          <Button variant="quiet" aria-pressed={isMine} onClick={() => setMine(!isMine)}>
            My tasks
          </Button>
        )}
        <Button variant="primary" icon="plus" onClick={newTask}>
          New task
        </Button>
      </TitleRow>
      {projectId && tab === 'files' ? (
        <FilesView projectId={projectId} initialFileId={fileId} />
      ) : (
        <Board
          projectId={projectId}
          title={title}
          isMine={isMine}
          isHistoryShown={isHistoryShown}
          onHistoryShown={setHistoryShown}
          onNewTask={newTask}
        />
      )}
      {dialog === 'newTask' && <NewTaskDialog projectId={projectId} onClose={closeDialog} onCreated={openCreated} />}
      {dialog === 'repos' && project && <ReposDialog project={project} onClose={closeDialog} />}
    </>
  )
}
