import { api } from '@varlo/backend/api'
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
  const [repos, setRepos] = useState(project.repos)

  async function save() {
    const isSaved = await saveRepos({ projectId: project.projectId, repos })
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
        <RepoPicker repos={repos} onChange={setRepos} />
      </Field>
    </Dialog>
  )
}
