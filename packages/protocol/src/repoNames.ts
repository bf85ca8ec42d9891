const GITHUB_HOST = 'github.com'
const SCHEME = /^[a-z+]+:\/\//i
/** People copy the address of any page of a repository there. Digits in place of its owner are the port of a remote. */
const GITHUB_PAGE = /^(?:www\.)?(github\.com\/(?!\d+\/)[^/]+\/[^/?#]+)(?:[/?#]\S*)?$/i

/** A repository as projects and runs keep it: its host in lower case, then its path. */
export function normalizeRepo(typed: string): string {
  const text = typed.trim()
  const namesHost = SCHEME.test(text) || /[@:]/.test(text)
  const parts = text
    .replace(SCHEME, '')
    .replace(/^[^@/]+@([^:/]+):/, '$1/')
    .replace(/^[^@/]+@/, '')
    .replace(GITHUB_PAGE, '$1')
    .replace(/\.git$/i, '')
    // From the first slash of a row only: tried from each, a long row in the middle takes seconds.
    .replace(/(?<!\/)\/+$/, '')
    .split('/')
  const [first = '', ...rest] = parts
  const isOwnerAndName = !namesHost && parts.length === 2 && parts.every(Boolean) && !first.includes('.')
  return (isOwnerAndName ? [GITHUB_HOST, ...parts] : [first.toLowerCase(), ...rest]).join('/')
}

/** Two texts name the same repository when their keys are equal: GitHub ignores letter case. */
export function repoKey(repo: string): string {
  return normalizeRepo(repo).toLowerCase()
}

/** For showing: "owner/name" for one on GitHub, which `normalizeRepo` turns back into the whole. */
export function shortRepo(repo: string): string {
  const path = repo.slice(GITHUB_HOST.length + 1)
  return normalizeRepo(path) === repo ? path : repo
}
