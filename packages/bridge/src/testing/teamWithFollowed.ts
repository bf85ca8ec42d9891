import { join } from 'node:path'
import type { CodexEntry } from '../../../../stand-ins/codex/testing'
import { standInLog } from '../../../../stand-ins/testing'
import type { Environment } from '../platform'
import { CLAUDE_ENV } from './claudeRun'
import { teamWithAgent } from './teamWithAgent'
import { temporaryFolder } from './temporaryFolder'

/** With the stand-in for Codex, behind the wrapper, once it takes a prompt. */
export async function teamWithCodex(env: Environment = {}) {
  const workspace = temporaryFolder()
  const logFile = join(workspace, 'codex.jsonl')
  const own = { ...CLAUDE_ENV, CODEX_HOME: workspace, TMPDIR: workspace, CODEX_STAND_IN_LOG: logFile }
  const team = await teamWithAgent('codex', workspace, { env: { ...own, ...env } })
  const log = standInLog<CodexEntry>(logFile)
  await log.waitFor('started')
  return { ...team, ...log, workspace }
}

/** With the stand-in for Hermes Agent. Its gateway is the test's to start. */
export async function teamWithHermes() {
  const home = temporaryFolder()
  return { ...(await teamWithAgent('hermes-agent', home, { env: { ...CLAUDE_ENV, HERMES_HOME: home } })), home }
}
