import { repoKey } from '@varlo/protocol/repoNames'

export { normalizeRepo, repoKey, shortRepo } from '@varlo/protocol/repoNames'

export const MAX_REPO_LENGTH = 300

export function looksLikeRepo(text: string): boolean {
  return /^[^\s/]+(\/[^\s/]+){2,}$/.test(repoKey(text))
}

export interface ReposChange {
  removeRepos?: readonly string[]
  addRepos?: readonly string[]
}

/** Whoever removes a repository and adds it again moves it to the end. */
export function changedRepos(repos: readonly string[], { removeRepos = [], addRepos = [] }: ReposChange): string[] {
  const removed = new Set(removeRepos.map(repoKey))
  const left = repos.filter((repo) => !removed.has(repoKey(repo)))
  const known = new Set(left.map(repoKey))
  return [...left, ...addRepos.filter((repo) => !known.has(repoKey(repo)))]
}
