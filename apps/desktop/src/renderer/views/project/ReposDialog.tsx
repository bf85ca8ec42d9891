/*
 * Lets someone edit a project's repos as a draft that is kept as a change, not as a finished list.
 * The removals and additions so far are laid over the live project on each render, the picker
 * shows the result, and each pick is turned back into removals and additions. Saving sends that
 * difference, with any text still in the field worked in.
 */
import { api } from '@varlo/backend/api'
import { changedRepos, type ReposChange, repoKey } from '@varlo/backend/lib/repos'
import { useState } from 'react'
import { Dialog } from '../../components/Dialog'
import { Field } from '../../components/Field'
import { DialogButtons } from '../../components/work/DialogButtons'
import { REPOS_HELP, RepoPicker } from '../../components/work/RepoPicker'
import { withTypedRepo } from '../../components/work/repoOptions'
import { useIsShown } from '../../lib/react/isShown'
import type { Project } from '../../lib/room/records'
import { useAct } from '../../lib/session'

export function ReposDialog({ project, onClose }: { project: Project; onClose: () => void }) {
  const isShown = useIsShown()
  const saveRepos = useAct(api.projects.setRepos, { success: 'Repos saved' })
  // What a teammate changes meanwhile stays, and shows here at once.
  const [{ removeRepos, addRepos }, setChange] = useState<Required<ReposChange>>({ removeRepos: [], addRepos: [] })
  const repos = changedRepos(project.repos, { removeRepos, addRepos })
  const [text, setText] = useState('')

  // Compares the list now shown with the next one. Dropping b from [a, b] puts b in removeRepos,
  // and also takes it out of addRepos if it was added in this dialog.
  function changeTo(next: string[]): Required<ReposChange> {
    return {
      removeRepos: [...removeRepos, ...missingFrom(next, repos)],
      addRepos: [...addRepos.filter((repo) => next.includes(repo)), ...missingFrom(repos, next)],
    }
  }

  async function save() {
    const changes = changeTo(withTypedRepo(repos, text))
    const isSaved = await saveRepos({
      projectId: project.projectId,
      removeRepos: [...changes.removeRepos],
      addRepos: [...changes.addRepos],
    })
    // The dialog may have been closed while the save ran. After a failed save it stays open with
    // its draft.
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
        <RepoPicker repos={repos} onChange={(next) => setChange(changeTo(next))} text={text} onTextChange={setText} />
      </Field>
    </Dialog>
  )
}

function missingFrom(known: readonly string[], repos: readonly string[]): string[] {
  const keys = new Set(known.map(repoKey))
  return repos.filter((repo) => !keys.has(repoKey(repo)))
}
