import { homedir } from 'node:os'
import { join } from 'node:path'
import { fieldsOf } from '@varlo/protocol/foreignValues'
import { parseJson } from '@varlo/protocol/json'
import { codexHomeOf } from '@varlo/protocol/node/codexHome'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { parse } from 'smol-toml'
import type { Environment } from '../platform'

/** Where the person has worked with Claude Code or Codex, and told it to trust what lies there. */
export async function trustedFolders(env: Environment): Promise<string[]> {
  const [claude, codex] = await Promise.all([
    projectsIn(join(env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json'), parseJson),
    projectsIn(join(codexHomeOf(env), 'config.toml'), parse),
  ])
  return [
    ...Object.keys(claude).filter((folder) => fieldsOf(claude[folder]).hasTrustDialogAccepted === true),
    ...Object.keys(codex).filter((folder) => fieldsOf(codex[folder]).trust_level === 'trusted'),
  ]
}

async function projectsIn(file: string, read: (text: string) => unknown): Promise<Record<string, unknown>> {
  try {
    return fieldsOf(fieldsOf(read((await readIfThere(file)) ?? '')).projects)
  } catch {
    return {}
  }
}
