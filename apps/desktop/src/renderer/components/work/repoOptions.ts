import { changedRepos, looksLikeRepo, normalizeRepo, repoKey } from '@varlo/backend/lib/repos'

export interface RepoFacts {
  fullName: string
  private: boolean
  archived: boolean
}

export interface RepoOption {
  /** What the project keeps. */
  repo: string
  /** Absent for one that was typed and that no connected account gives. */
  synced?: RepoFacts
}

/** The synced repositories that aren't chosen yet, then what was typed, unless it is one of these in another form. */
export function repoOptions(
  text: string,
  found: readonly (RepoFacts & { repo: string })[],
  chosen: readonly string[],
): RepoOption[] {
  const chosenKeys = new Set(chosen.map(repoKey))
  const options = found
    .filter(({ repo }) => !chosenKeys.has(repoKey(repo)))
    .map((synced) => ({ repo: synced.repo, synced }))
  const isKnown = chosenKeys.has(repoKey(text)) || found.some(({ repo }) => repoKey(repo) === repoKey(text))
  return looksLikeRepo(text) && !isKnown ? [...options, { repo: normalizeRepo(text) }] : options
}

/** Whoever types a whole repository and saves at once means it, too. */
export function withTypedRepo(chosen: readonly string[], text: string): string[] {
  return changedRepos(chosen, { addRepos: looksLikeRepo(text) ? [normalizeRepo(text)] : [] })
}

/** "Private, Archived, from acme". */
export function repoNote(synced: (RepoFacts & { account?: string }) | undefined): string {
  if (!synced) return 'Not connected'
  const words = [synced.private && 'Private', synced.archived && 'Archived', synced.account && `from ${synced.account}`]
  return words.filter(Boolean).join(', ')
}
