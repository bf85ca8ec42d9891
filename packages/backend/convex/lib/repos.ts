import { repoKey } from '@varlo/protocol/repoNames'

export { normalizeRepo, repoKey, shortRepo } from '@varlo/protocol/repoNames'

export const MAX_REPO_LENGTH = 300

export function looksLikeRepo(text: string): boolean {
  return /^[^\s/]+(\/[^\s/]+){2,}$/.test(repoKey(text))
}
