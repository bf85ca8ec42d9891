import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useState } from 'react'
import { useIsShown } from '../../lib/react/isShown'
import { useActOnce } from '../../lib/session'
import { Dialog } from '../Dialog'
import { Field } from '../Field'
import { Input } from '../Input'
import { DialogButtons } from './DialogButtons'
import { REPOS_HELP, RepoPicker } from './RepoPicker'
import { withTypedRepo } from './repoOptions'

interface NewProjectDialogProps {
  onClose: () => void
  onCreated: (projectId: Id<'projects'>) => void
}

export function NewProjectDialog({ onClose, onCreated }: NewProjectDialogProps) {
  const isShown = useIsShown()
  const [createProject, isBusy] = useActOnce(api.projects.create)
  const [{ name, isOwnName }, setName] = useState({ name: '', isOwnName: false })
  const [repos, setRepos] = useState<string[]>([])
  const [repoText, setRepoText] = useState('')

  async function create() {
    const projectId = name.trim() && (await createProject({ name, repos: withTypedRepo(repos, repoText) }))
    if (projectId && isShown.current) onCreated(projectId)
  }

  function nameAfter({ fullName }: { fullName: string }) {
    if (!isOwnName) setName({ name: fullName.split('/')[1] ?? fullName, isOwnName })
  }

  const footer = (
    <DialogButtons onCancel={onClose} disabled={!name.trim()} pending={isBusy} onClick={create}>
      Create project
    </DialogButtons>
  )

  return (
    <Dialog title="New project" onClose={onClose} footer={footer}>
      <Field label="Name" help="Creates a channel and task board. Picking a repo first sets the name.">
        <Input
          value={name}
          onChange={({ target: { value } }) => setName({ name: value, isOwnName: value.trim() !== '' })}
          onEnter={create}
        />
      </Field>
      <Field label="Repos (optional)" help={REPOS_HELP}>
        <RepoPicker
          repos={repos}
          onChange={setRepos}
          text={repoText}
          onTextChange={setRepoText}
          onPickSynced={nameAfter}
        />
      </Field>
    </Dialog>
  )
}
