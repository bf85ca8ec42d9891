import { appendFile, mkdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { programOutput } from './programOutput'

export interface SettingsPlace {
  file: string
  /** The project's file, which may be committed, rather than the person's own. */
  shared: boolean
}

const GIT_TIMEOUT_MS = 5000
const EXCLUDE_LINES =
  "\n# Added by varlo join: Claude Code's personal settings for this project\n**/.claude/settings.local.json\n"

/** The file that a session in this folder reads hooks from. Without `sources` it reads all of them. */
export async function settingsFileFor(primary: string, sources?: string[]): Promise<SettingsPlace | undefined> {
  if (!sources || sources.includes('local')) {
    return { file: join(await localSettingsRoot(primary), '.claude', 'settings.local.json'), shared: false }
  }
  return sources.includes('project') ? { file: join(primary, '.claude', 'settings.json'), shared: true } : undefined
}

/** The exclude file is the repository's own, and is never committed. */
export async function keepOutOfGit(file: string): Promise<void> {
  const folder = dirname(file)
  if ((await git(folder, 'rev-parse', '--is-inside-work-tree')) !== 'true') return
  if ((await git(folder, 'check-ignore', '-q', file)) !== undefined) return
  const exclude = await git(folder, 'rev-parse', '--path-format=absolute', '--git-path', 'info/exclude')
  if (!exclude) return
  await mkdir(dirname(exclude), { recursive: true })
  await appendFile(exclude, EXCLUDE_LINES)
}

/** Claude Code keeps local settings at the root of the main checkout, unless that is the home or somebody else's. */
export async function localSettingsRoot(primary: string): Promise<string> {
  if (process.platform === 'win32') return primary
  const gitFolder = await git(primary, 'rev-parse', '--path-format=absolute', '--git-common-dir')
  if (!gitFolder || basename(gitFolder) !== '.git') return primary
  const root = dirname(gitFolder)
  const areForeign = await Promise.all([root, gitFolder, join(root, '.claude')].map(belongsToAnother))
  return root === homedir() || areForeign.includes(true) ? primary : root
}

async function belongsToAnother(path: string): Promise<boolean> {
  const facts = await stat(path).catch(() => undefined)
  return facts !== undefined && facts.uid !== process.getuid?.()
}

function git(folder: string, ...args: string[]): Promise<string | undefined> {
  return programOutput('git', ['-C', folder, ...args], GIT_TIMEOUT_MS)
}
