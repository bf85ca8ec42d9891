import { api } from '@varlo/backend/api'
import { runToken } from '@varlo/backend/lib/mentionTokens'
import { CLAUDE_ENV, startClaudeRun } from './claudeRun'
import { teamWithBridge } from './teamWithBridge'

/** A real room and bridge, in which Ana starts Claude Code and Ben writes to it from #general. */
export async function teamWithClaude() {
  const team = await teamWithBridge({ env: CLAUDE_ENV })
  const { ana, ben, machineId } = team
  const [general] = await ana.query(api.channels.list, {})
  if (!general) throw new Error('The team has no channel.')
  const { channelId } = general

  async function startClaude() {
    const claude = await startClaudeRun(ana, { machineId })
    const { runId } = claude
    return {
      ...claude,
      run: () => ana.query(api.runs.get, { runId }),
      inbox: () => ana.query(api.runs.inbox, { runId }),
      write: (text: string) => ben.mutation(api.messages.post, { channelId, body: `${runToken(runId)} ${text}` }),
    }
  }
  return { ...team, channelId, startClaude }
}
