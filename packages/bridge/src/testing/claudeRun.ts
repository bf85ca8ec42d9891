import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { api } from '@varlo/backend/api'
import type { HostCaller } from '@varlo/room-host/testing'
import type { FunctionArgs } from 'convex/server'
import { claudeLog } from '../../../../stand-ins/claude/testing'
import { PATH_WITH_STAND_INS } from '../../../../stand-ins/testing'
import { temporaryFolder } from './temporaryFolder'
import { BRIDGE_PROGRAM } from './testBridge'

const OUR_PROGRAMS = fileURLToPath(new URL('../../../../node_modules/.bin', import.meta.url))
const LOG_FILE = 'claude-stand-in.jsonl'

/** For a bridge whose `claude` is the stand-in. Each session keeps its log in its own workspace. */
export const CLAUDE_ENV = { PATH: `${PATH_WITH_STAND_INS}${delimiter}${OUR_PROGRAMS}`, CLAUDE_STAND_IN_LOG: LOG_FILE }

type StartArgs = Omit<FunctionArgs<typeof api.runs.start>, 'harness'>

/** Starts Claude Code in a new workspace that sends its approvals to the room, and waits until it takes a prompt. */
export async function startClaudeRun(member: HostCaller, args: StartArgs) {
  const workspace = giveApprovalHook(temporaryFolder())
  const { runId, terminalId } = await member.mutation(api.runs.start, {
    harness: 'claude-code',
    cwd: workspace,
    ...args,
  })
  if (!terminalId) throw new Error('The run has no terminal.')
  const log = claudeLog(join(workspace, LOG_FILE))
  await log.waitFor('idle')
  const type = (line: string) => member.mutation(api.terminals.input, { terminalId, data: `${line}\r` })
  return { runId, terminalId, workspace, type, ...log }
}

/** The person's own hook, without which Claude Code's approvals stay in its terminal. */
export function giveApprovalHook(workspace: string): string {
  const hook = { type: 'command', command: process.execPath, args: [BRIDGE_PROGRAM, 'hook', 'PermissionRequest'] }
  mkdirSync(join(workspace, '.claude'), { recursive: true })
  const settings = { hooks: { PermissionRequest: [{ hooks: [hook] }] } }
  writeFileSync(join(workspace, '.claude', 'settings.local.json'), JSON.stringify(settings))
  return workspace
}
