import { lstat, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { repoKey } from '@varlo/protocol/repoNames'

const CONFIG_BYTES_MAX = 256 * 1024
const WORKTREE = /^gitdir: (.+)[/\\]\.git[/\\]worktrees[/\\]/

/**
 * The clone around a folder, when it is this person's own and one of its remotes is the repository. Git is never asked:
 * a clone's settings can name programs for it to run.
 */
export async function cloneAround(folder: string, repo: string): Promise<string | undefined> {
  const clone = await checkoutAround(resolve(folder))
  const config = clone && (await readOwn(join(clone, '.git', 'config')))
  return config && remotesIn(config).some((url) => repoKey(url) === repoKey(repo)) ? clone : undefined
}

async function checkoutAround(folder: string): Promise<string | undefined> {
  const git = join(folder, '.git')
  const kind = await ownKind(git)
  // Whatever is done in a worktree may go with it, so a new run opens in the clone that it belongs to.
  const clone = kind === 'folder' ? folder : kind && WORKTREE.exec((await readOwn(git)) ?? '')?.[1]
  if (clone) return (await ownKind(clone)) && clone
  const parent = dirname(folder)
  return parent === folder ? undefined : checkoutAround(parent)
}

async function readOwn(path: string): Promise<string | undefined> {
  return (await ownKind(path)) === 'file' ? readFile(path, 'utf8').catch(() => undefined) : undefined
}

/** Nothing for what isn't there, is a link or another person's: they could lay out settings for an agent to obey. */
async function ownKind(path: string): Promise<'folder' | 'file' | undefined> {
  const facts = await lstat(path).catch(() => undefined)
  if (!facts || (process.getuid && facts.uid !== process.getuid())) return undefined
  if (facts.isDirectory()) return 'folder'
  return facts.isFile() && facts.size <= CONFIG_BYTES_MAX ? 'file' : undefined
}

function remotesIn(config: string): string[] {
  let isRemote = false
  const urls: string[] = []
  for (const line of config.split('\n').map((text) => text.trim())) {
    if (line.startsWith('[')) isRemote = /^\[remote[\s"]/i.test(line)
    const url = isRemote && /^url\s*=\s*"?([^"\s]+)/i.exec(line)?.[1]
    if (url) urls.push(url)
  }
  return urls
}
