/*
 * Draws the rows that install the `varlo` skill for an agent and add the MCP server to one. Both
 * rows work on the same `agents` object, whose `busy` names the job under way: a skill target or
 * "mcp". Each row compares it with its own job, so the working row changes its label while the
 * other rows' buttons are disabled. Results and errors come back through the same object.
 */
import { useState } from 'react'
import { AGENT_LABELS, MCP_HARNESSES, type McpHarness, type SkillTarget } from '../../../../shared/commandsSpec'
import { Button } from '../../../components/Button'
import { Cmd } from '../../../components/Cmd'
import { Picker } from '../../../components/Picker'
import type { AgentSetup } from '../../../lib/app/agentSetup'
import { Command, Path } from '../pieces/Command'
import { StatusRow, StatusWord } from '../pieces/StatusRow'

/**
 * `action` is also the flag for unfinished business: where it is undefined, the row gets the good
 * mark and no button.
 */
const SKILL_WORDS = {
  current: { line: 'Installed in', word: 'Installed', action: undefined },
  outdated: { line: 'Outdated copy in', word: 'Update available', action: 'Update' },
  missing: { line: 'Installs to', word: 'Not installed', action: 'Install' },
}
const HARNESS_OPTIONS = MCP_HARNESSES.map((value) => ({ value, label: AGENT_LABELS[value] }))

export function SkillRow({ target, agents }: { target: SkillTarget; agents: AgentSetup }) {
  const { setup, busy } = agents
  // Until the setup is known there is no state or path to show, so the row stays away.
  if (!setup) return null
  const { state, path } = setup.skills[target]
  const { line, word, action } = SKILL_WORDS[state]
  // The button is disabled for another job but not for its own, where it reads "Installing…"
  // instead.
  const side = (
    <>
      <StatusWord mark={action ? undefined : 'good'}>{word}</StatusWord>
      {action && (
        <Button small disabled={busy !== undefined && busy !== target} onClick={() => agents.installSkill(target)}>
          {busy === target ? 'Installing…' : action}
        </Button>
      )}
    </>
  )
  return (
    <StatusRow
      icon="doc"
      title={
        <>
          <code>varlo</code> skill for {AGENT_LABELS[target]}
        </>
      }
      line={
        <>
          {line} <Path>{path}</Path>.
        </>
      }
      side={side}
      error={agents.errorOf(target)}
    />
  )
}

export function McpRow({ agents }: { agents: AgentSetup }) {
  const { setup, busy, added } = agents
  // The choice belongs to this row alone. The hook has to stand above the early return, since
  // React needs the same hooks in the same order on each render.
  const [harness, setHarness] = useState<McpHarness>('claude')
  if (!setup) return null
  // The picker is locked while the server is being added, so the agent on display stays the one
  // that was asked for.
  const side = (
    <>
      <Picker
        aria-label="Agent"
        value={harness}
        options={HARNESS_OPTIONS}
        onChange={setHarness}
        disabled={busy === 'mcp'}
      />
      <Button small disabled={busy !== undefined && busy !== 'mcp'} onClick={() => agents.addMcp(harness)}>
        {busy === 'mcp' ? 'Adding…' : 'Add'}
      </Button>
    </>
  )
  const line = (
    <>
      Gives the agent every Roda API function as a tool, acting as you after <Cmd>varlo login</Cmd>. Replaces an earlier
      server named <Cmd>varlo</Cmd>.
    </>
  )
  // The success message names `added.harness` and not the picker's value. Someone who adds the
  // server for one agent and then picks another still reads for whom it was added.
  return (
    <StatusRow
      icon="link"
      title={
        <>
          <code>varlo-mcp</code> for an agent
        </>
      }
      line={line}
      side={side}
      error={agents.errorOf('mcp')}
    >
      {added && (
        <>
          <p role="status">
            <StatusWord mark="good">Added to {AGENT_LABELS[added.harness]}. Available in new sessions.</StatusWord>
          </p>
          <Command label="Command that added it" text={added.command} />
        </>
      )}
    </StatusRow>
  )
}
