import { createContext, use, useCallback, useState } from 'react'
import type { AgentSetupState, McpAnswer, McpHarness, SkillTarget } from '../../../shared/commandsSpec'
import { errorMessage } from '../room/errorMessage'
import { desktop } from './desktop'
import { useOnReturn } from './useOnReturn'

const lacking = (what: string) => Promise.reject(new Error(`Only the installed app carries ${what}.`))

export const AgentSetupContext = createContext({
  read: async () => desktop.agentSetup?.() ?? null,
  installSkill: (target: SkillTarget) => desktop.installAgentSkill?.(target) ?? lacking('the skill'),
  addMcp: (harness: McpHarness) => desktop.addMcpServer?.(harness) ?? lacking('varlo-mcp'),
})

export type AgentSetup = ReturnType<typeof useAgentSetup>
type Row = SkillTarget | 'mcp'

export function useAgentSetup() {
  const source = use(AgentSetupContext)
  const [setup, setSetup] = useState<AgentSetupState | null>()
  const [busy, setBusy] = useState<Row>()
  const [error, setError] = useState<{ row: Row; message: string }>()
  const [added, setAdded] = useState<McpAnswer>()
  useOnReturn(useCallback(() => void source.read().then(setSetup, () => setSetup(null)), [source]))

  async function change(row: Row, work: Promise<void>) {
    setBusy(row)
    setError(undefined)
    await work.catch((failure) => setError({ row, message: errorMessage(failure) }))
    setBusy(undefined)
  }

  return {
    setup,
    busy,
    added,
    errorOf: (row: Row) => (error?.row === row ? error.message : undefined),
    installSkill: (target: SkillTarget) => change(target, source.installSkill(target).then(setSetup)),
    addMcp(harness: McpHarness) {
      setAdded(undefined)
      return change('mcp', source.addMcp(harness).then(setAdded))
    },
  }
}
