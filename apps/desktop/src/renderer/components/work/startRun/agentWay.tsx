import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { FunctionReturnType } from 'convex/server'
import { useState } from 'react'
import { track } from '../../../lib/reports/analytics'
import type { AgentId, RosterEntry } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { Choice } from '../../Choice'
import { Face } from '../../Faces'
import { Field } from '../../Field'
import { TextArea } from '../../Input'
import { type ListOption, OptionList } from '../../OptionList'

const WAYS = [
  { value: 'machine', label: 'A harness on a machine' },
  { value: 'agent', label: 'An agent from the roster' },
] as const

type Agent = Extract<RosterEntry, { kind: 'agent' }>
type Endpoint = FunctionReturnType<typeof api.a2a.list>[number]
type AgentWay = ReturnType<typeof useAgentWay>

export interface AgentWayStart {
  /** Opens on the agent way, with this agent chosen. */
  agentId?: AgentId
  /** Opens on the agent way, with none chosen. */
  toAgent?: boolean
}

/** The start dialog's other way: giving the task to an agent of the roster. */
export function useAgentWay(taskId: Id<'tasks'>, start: AgentWayStart) {
  const [isOn, setOn] = useState(Boolean(start.agentId || start.toAgent))
  const [agentId, setAgentId] = useState(start.agentId)
  const [prompt, setPrompt] = useState('')
  const agents = useZozuQuery(api.teams.roster, {})?.filter((entry) => entry.kind === 'agent')
  const startRun = useAct(api.runs.start, { success: 'Run started' })
  const picked = agents?.find((agent) => agent.agentId === agentId)

  async function give(): Promise<boolean> {
    const given =
      picked && (await startRun({ taskId, via: 'agent', agentId, prompt: prompt.trim() ? prompt : undefined }))
    if (given && picked.reach === 'a2a')
      track('run_started', { harness: 'a2a', kind: 'a2a', access: 'none', has_profile: false })
    return given !== undefined
  }

  return { isOn, setOn, agents, picked, setAgentId, prompt, setPrompt, give }
}

export function WayField({ way: { agents, isOn, setOn } }: { way: AgentWay }) {
  if (!agents?.length) return null
  return (
    <Field label="Who works on it">
      <Choice
        aria-label="Machine or agent"
        value={isOn ? 'agent' : 'machine'}
        options={WAYS}
        onChange={(chosen) => setOn(chosen === 'agent')}
      />
    </Field>
  )
}

export function AgentFields({ way: { agents = [], picked, setAgentId, prompt, setPrompt } }: { way: AgentWay }) {
  const endpoints = useZozuQuery(api.a2a.list, {})
  const options = agents.map((agent) =>
    toOption(agent, agent.reach === 'a2a' ? endpoints?.find(({ agentId }) => agentId === agent.agentId) : undefined),
  )
  return (
    <>
      <Field label="Agent">
        <OptionList value={picked?.agentId} options={options} onChange={setAgentId} />
      </Field>
      <Field label="What to tell it">
        <TextArea
          value={prompt}
          placeholder="Optional. Defaults to task title and description."
          onChange={({ target }) => setPrompt(target.value)}
        />
      </Field>
    </>
  )
}

function toOption(agent: Agent, endpoint: Endpoint | undefined): ListOption<AgentId> {
  const label = (
    <>
      <span className="start-run-face" aria-hidden>
        <Face who={agent} state={agent.state} size={24} />
      </span>
      {agent.name}
    </>
  )
  return {
    value: agent.agentId,
    label,
    note: endpoint?.card?.name ?? endpoint?.cardUrl,
    help: reachLine(agent, endpoint),
  }
}

function reachLine({ reach }: Agent, endpoint: Endpoint | undefined): string {
  if (reach === 'a2a')
    return `Runs on its gateway.${endpoint?.cancel === 'unsupported' ? " Can't be canceled from here." : ''}`
  if (reach === 'webhook') return 'Sent to its routine webhook.'
  if (reach === 'mcp_events') return 'Wakes via MCP Events.'
  return reach ? 'Sees the task on next check-in.' : 'Not connected yet: it sees the task once it is.'
}
