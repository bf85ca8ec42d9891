import { api } from '@varlo/backend/api'
import { changedRepos, type ReposChange, repoKey } from '@varlo/backend/lib/repos'
import { useState } from 'react'
import { Dialog } from '../../components/Dialog'
import { Field } from '../../components/Field'
import { DialogButtons } from '../../components/work/DialogButtons'
import { REPOS_HELP, RepoPicker } from '../../components/work/RepoPicker'
import { useIsShown } from '../../lib/react/isShown'
import type { Project } from '../../lib/room/records'
import { useAct } from '../../lib/session'

export function ReposDialog({ project, onClose }: { project: Project; onClose: () => void }) {
  const isShown = useIsShown()
  const saveRepos = useAct(api.projects.setRepos, { success: 'Repos saved' })
  // What a teammate changes meanwhile stays, and shows here at once.
  const [{ removeRepos, addRepos }, setChange] = useState<Required<ReposChange>>({ removeRepos: [], addRepos: [] })
  const repos = changedRepos(project.repos, { removeRepos, addRepos })

  function change(next: string[]) {
    setChange({
      removeRepos: [...removeRepos, ...missingFrom(next, repos)],
      addRepos: [...addRepos.filter((repo) => next.includes(repo)), ...missingFrom(repos, next)],
    })
  }

  async function save() {
    const isSaved = await saveRepos({
      projectId: project.projectId,
      removeRepos: [...removeRepos],
      addRepos: [...addRepos],
    })
    if (isSaved && isShown.current) onClose()
  }

  const footer = (
    <DialogButtons onCancel={onClose} onClick={save}>
      Save repos
    </DialogButtons>
  )

  return (
    <Dialog title="Project repos" onClose={onClose} footer={footer}>
      <Field label="Repos" help={REPOS_HELP}>
        <RepoPicker repos={repos} onChange={change} />
      </Field>
    </Dialog>
  )
}

function missingFrom(known: readonly string[], repos: readonly string[]): string[] {
  const keys = new Set(known.map(repoKey))
  return repos.filter((repo) => !keys.has(repoKey(repo)))
}
