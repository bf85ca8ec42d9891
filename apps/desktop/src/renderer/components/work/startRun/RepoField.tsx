import { shortRepo } from '@varlo/backend/lib/repos'
import { Field } from '../../Field'
import { Input } from '../../Input'
import { NONE, Picker } from '../../Picker'

interface RepoFieldProps {
  /** Absent for a task without a project. */
  projectRepos: readonly string[] | undefined
  value: string
  onChange: (repo: string) => void
  onEnter: () => void
}

export function RepoField({ projectRepos, value, onChange, onEnter }: RepoFieldProps) {
  if (!projectRepos?.length) {
    const help = projectRepos
      ? 'No repos listed for this project. Add them on its board.'
      : 'This task has no project, so type the repo.'
    return (
      <Field label="Repo" help={help}>
        <Input
          placeholder="owner/name"
          spellCheck={false}
          value={value}
          onChange={(event) => onChange(event.target.value)}
          onEnter={onEnter}
        />
      </Field>
    )
  }
  // A run that is repeated may name a repository that the project doesn't list. What is sent must be what shows.
  const repos = [...new Set([...projectRepos, value])].filter(Boolean)
  const options = repos.map((repo) => ({ value: repo, label: shortRepo(repo), icon: 'repo' as const }))
  return (
    <Field label="Repo" help="From this project's repos.">
      <Picker
        value={value || NONE}
        options={[...options, { value: NONE, label: 'No repo' }]}
        onChange={(repo) => onChange(repo === NONE ? '' : repo)}
      />
    </Field>
  )
}
