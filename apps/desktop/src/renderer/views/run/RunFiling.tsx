/*
 * Offers to file a run that has no task yet. When a project includes the run's repo, one press
 * files it there under a new task; otherwise, or by choice, a dialog asks where it goes. Both ways
 * end in onFiled. The dialog is drawn outside the unfiled block, so it stays up when the run gets
 * its task before the filing has been answered.
 */
import { api } from '@varlo/backend/api'
import { repoKey, shortRepo } from '@varlo/backend/lib/repos'
import { type ReactNode, useState } from 'react'
import { Button } from '../../components/Button'
import { FileRunDialog } from '../../components/work/FileRunDialog'
import { useIsShown } from '../../lib/react/isShown'
import type { Project, Run } from '../../lib/room/records'
import { useAct, useZozuQuery } from '../../lib/session'
import { runTitle } from '../../lib/words/format'

interface RunFilingProps {
  run: Run
  onFiled: () => void
  /** Stands at the right end of the buttons. */
  children?: ReactNode
}

/** Stays drawn, though empty, once the run has a task: the room shows that before it answers the filing. */
export function RunFiling({ run, onFiled, children }: RunFilingProps) {
  const isShown = useIsShown()
  const file = useAct(api.runs.file, { success: 'Filed' })
  const [isChoosing, setChoosing] = useState(false)
  // A private run comes without its task, whether it has one or not.
  const isUnfiled = !run.taskId && !run.private
  // Projects serve just for the suggestion, so they aren't fetched for a run without a repo or
  // with nothing to file.
  const projects = useZozuQuery(api.projects.list, run.repo && isUnfiled ? {} : 'skip')
  const suggestedProjects = projectsWith(run.repo, projects)
  // The first match gets the button; the dialog receives them all.
  const [suggested] = suggestedProjects

  async function fileIn({ projectId }: Project) {
    const isFiled = await file({ runId: run.runId, newTask: { title: runTitle(run), projectId } })
    // A failed filing leaves the drawer open, and one that ends after this is gone calls nothing.
    if (isFiled && isShown.current) onFiled()
  }

  return (
    <>
      {isUnfiled && (
        <footer className="run-drawer-filing">
          <div className="run-drawer-acts">
            {suggested && (
              <Button variant="primary" pendingText="Filing run" onClick={() => fileIn(suggested)}>
                File in {suggested.name}
              </Button>
            )}
            <Button variant={suggested ? 'plain' : 'primary'} onClick={() => setChoosing(true)}>
              File under a task…
            </Button>
            <span className="grow" />
            {children}
          </div>
          {suggested && (
            <p className="help">
              Suggested because {suggested.name} includes {run.repo && shortRepo(run.repo)}.
            </p>
          )}
        </footer>
      )}
      {isChoosing && (
        <FileRunDialog run={{ ...run, suggestedProjects }} onClose={() => setChoosing(false)} onFiled={onFiled} />
      )}
    </>
  )
}

/**
 * Projects still loading count as none. Both sides go through repoKey, so a run in Tidewater/ferry
 * finds a project that lists tidewater/ferry.
 */
function projectsWith(repo: string | undefined, projects: Project[] = []): Project[] {
  return projects.filter(({ repos }) => repo && repos.map(repoKey).includes(repoKey(repo)))
}
