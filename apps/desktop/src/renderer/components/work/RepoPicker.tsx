import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { useSoftZozuQueries, useSoftZozuQuery } from '../../lib/session'
import { Combobox } from '../Combobox'
import { Icon } from '../Icon'
import { IconButton } from '../IconButton'
import { type RepoFacts, type RepoOption, repoNote, repoOptions } from './repoOptions'
import './RepoPicker.css'

const OFFERED_REPOS = 8
const STATUS_BATCH = 100

export const REPOS_HELP = 'Offered for new runs and used to suggest a project for unfiled runs.'

interface RepoPickerProps {
  /** The first is the default of new runs, so new ones go last. */
  repos: readonly string[]
  onChange: (repos: string[]) => void
  /** What stands in the search field. Whoever saves takes it along by `withTypedRepo`. */
  text: string
  onTextChange: (text: string) => void
  onPickSynced?: (synced: RepoFacts) => void
}

export function RepoPicker({ repos, onChange, text, onTextChange, onPickSynced }: RepoPickerProps) {
  const [isOpen, setOpen] = useState(false)
  const accounts = useSoftZozuQuery(api.github.accounts, {})?.accounts
  const isConnected = Boolean(accounts?.length)
  const found = useSoftZozuQuery(
    api.github.repos,
    isConnected && isOpen ? { search: text, limit: OFFERED_REPOS } : 'skip',
  )
  const options = repoOptions(text, found ?? [], repos)
  const typed = text.trim()
  const noMatch = typed
    ? `No synced repo matches "${typed}". Type owner/name to add it.`
    : 'All synced repos already added.'

  function add(repo: string) {
    onChange([...repos, repo])
    const synced = options.find((option) => option.repo === repo)?.synced
    if (synced) onPickSynced?.(synced)
  }

  return (
    <>
      <Combobox
        text={text}
        onTextChange={onTextChange}
        onOpenChange={setOpen}
        options={options.map(toListOption)}
        onPick={add}
        listLabel="Repos"
        placeholder={isConnected ? 'Search synced repos, or type owner/name' : 'owner/name'}
        empty={found && noMatch}
      />
      {/* The line stands there from the start, or the dialog would jump when the room answers. */}
      <p className="help repo-hint">
        {accounts?.length === 0 && 'Connect GitHub in Settings, GitHub, to pick from your repos.'}
      </p>
      {repos.length > 0 && <ChosenRepos repos={repos} onChange={onChange} />}
    </>
  )
}

function toListOption({ repo, synced }: RepoOption) {
  const name = <span className="digits">{synced?.fullName ?? repo}</span>
  const option = { value: repo, note: repoNote(synced) }
  return synced
    ? { ...option, icon: repoIcon(synced), label: name }
    : { ...option, icon: 'plus' as const, label: <>Add {name}</> }
}

function ChosenRepos({ repos, onChange }: Pick<RepoPickerProps, 'repos' | 'onChange'>) {
  const batches = Array.from({ length: Math.ceil(repos.length / STATUS_BATCH) }, (_, index) => ({
    repos: repos.slice(index * STATUS_BATCH, (index + 1) * STATUS_BATCH),
  }))
  const statuses = useSoftZozuQueries(api.github.repoStatus, batches).flatMap((rows) => rows ?? [])
  return (
    <ul className="chosen-repos" aria-label="Chosen repos">
      {repos.map((repo) => {
        const status = statuses.find((row) => row.repo === repo)
        return (
          <li key={repo} title={repo}>
            <Icon name={repoIcon(status?.synced)} className="hush" />
            <span className="grow cut digits">{status?.synced?.fullName ?? repo}</span>
            <span className="small hush">{status && repoNote(status.synced)}</span>
            <IconButton
              small
              icon="close"
              label={`Remove ${repo}`}
              hint="Remove"
              onClick={() => onChange(repos.filter((other) => other !== repo))}
            />
          </li>
        )
      })}
    </ul>
  )
}

function repoIcon(synced: RepoFacts | undefined): 'lock' | 'repo' {
  return synced?.private ? 'lock' : 'repo'
}
