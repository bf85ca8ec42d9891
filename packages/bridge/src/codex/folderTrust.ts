import { isRecord } from '@varlo/protocol/isRecord'
import { CodexAppServer } from '@varlo/protocol/node/codexConnection'
import { beginsHere, permissionOption } from './codexArguments'

/** What sets the agent's permissions in Codex's settings. */
const PERMISSION_SETTINGS = ['sandbox_mode', 'default_permissions', 'permissions', 'profile']

/**
 * On a server of its own, Codex asks whether to trust a new folder only when that is named. And the session that follows
 * keeps the permissions from before the answer, which allow no edits, unless it was given those of a trusted folder.
 */
export async function folderOptions(socket: string, args: string[], folder = process.cwd()): Promise<string[]> {
  if (!beginsHere(args)) return []
  const isUndecided = !permissionOption(args) && !args.some((word) => /^(-p|--profile)/.test(word))
  const mayEdit = isUndecided && (await isNewFolder(socket, folder).catch(() => false))
  return ['-C', folder, ...(mayEdit ? ['-s', 'workspace-write'] : [])]
}

async function isNewFolder(socket: string, folder: string): Promise<boolean> {
  const server = await CodexAppServer.open(socket)
  const answer = await server.call('config/read', { cwd: folder }).finally(() => server.close())
  const config = isRecord(answer) && isRecord(answer.config) ? answer.config : {}
  const projects = isRecord(config.projects) ? config.projects : {}
  // A folder may be judged under another name, such as its repository's, and then Codex doesn't ask.
  const areTrusted = Object.values(projects).every((project) => isRecord(project) && project.trust_level === 'trusted')
  return areTrusted && !(folder in projects) && PERMISSION_SETTINGS.every((name) => !config[name])
}
