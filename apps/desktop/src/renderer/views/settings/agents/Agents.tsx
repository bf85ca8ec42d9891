/*
 * Puts the agents settings page together: running tools and hosted assistants on top, then either
 * the agents with the chosen one's panel, or templates when there are none. Agents come from the
 * session's members, and the page itself holds just the picked id and the state of the add dialog.
 * Both the header button and a template open that dialog, and the id it reports becomes the picked
 * one. The panel is keyed by agent, so drafts in it don't carry over to the next agent.
 */
import { memo, useState } from 'react'
import { CharacterView } from '../../../characters/CharacterView'
import { Button } from '../../../components/Button'
import { Chip } from '../../../components/Chip'
import { Face } from '../../../components/Faces'
import type { AgentId } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { SettingsPage } from '../pieces/SettingsPage'
import { StatusList, StatusRow } from '../pieces/StatusRow'
import { AddAgent } from './AddAgent'
import { AgentPanel } from './AgentPanel'
import { type Agent, isAgent } from './agent'
import { HostedAssistants } from './connectors/HostedAssistants'
import { RunningTools } from './RunningTools'
import { TEMPLATES, type Template } from './templates'
import './agents.css'

export function Agents() {
  const agents = useSession().members.filter(isAgent)
  // Holds the id rather than the record, so the panel shows the agent's current data after the
  // members update.
  const [pickedId, setPickedId] = useState<AgentId>()
  // Undefined means closed, an empty object opens a blank form, and an object with a template
  // opens a filled one.
  const [adding, setAdding] = useState<{ template?: Template }>()
  // Falls back to the first agent when nothing is picked, when the picked one has left, or when a
  // new one hasn't reached the member list yet. In the last case the selection moves to it once it
  // arrives.
  const selected = agents.find(({ agentId }) => agentId === pickedId) ?? agents[0]
  return (
    <SettingsPage
      title="Agents"
      intro="Each agent is added by a person who is accountable for it, and inherits at most their permissions."
      actions={
        <Button variant="primary" icon="plus" data-focus-heir onClick={() => setAdding({})}>
          Add agent
        </Button>
      }
    >
      <RunningTools />
      <HostedAssistants />
      {selected ? (
        <div className="agents">
          <ul className="agents-list" aria-label="Agents">
            {agents.map((agent) => (
              <ListedAgent key={agent.agentId} agent={agent} isSelected={agent === selected} onPick={setPickedId} />
            ))}
          </ul>
          <AgentPanel key={selected.agentId} agent={selected} />
        </div>
      ) : (
        <Templates onPick={(template) => setAdding({ template })} />
      )}
      {adding && <AddAgent template={adding.template} onClose={() => setAdding(undefined)} onAdded={setPickedId} />}
    </SettingsPage>
  )
}

interface ListedAgentProps {
  agent: Agent
  isSelected: boolean
  onPick: (agentId: AgentId) => void
}

/**
 * The state setter passed as onPick keeps its identity, so with unchanged agent records a new pick
 * redraws two rows: the one that loses the selection and the one that gains it.
 */
const ListedAgent = memo(function ListedAgent({ agent, isSelected, onPick }: ListedAgentProps) {
  const { agentId, name, role, addedBy } = agent
  return (
    <li>
      <button type="button" aria-current={isSelected || undefined} onClick={() => onPick(agentId)}>
        <span aria-hidden>
          <Face who={agent} size={30} />
        </span>
        <span className="grow">
          <span className="agents-name">
            <b className="cut">{name}</b>
            {role === 'admin' && <Chip amber>Admin</Chip>}
          </span>
          <span className="help cut">{addedBy ? `Added by ${addedBy.name}` : 'Agent'}</span>
        </span>
      </button>
    </li>
  )
})

function Templates({ onPick }: { onPick: (template: Template) => void }) {
  return (
    <div className="setting">
      <p className="soft">No agents yet. Start from a template or add your own.</p>
      <StatusList>
        {TEMPLATES.map((template) => {
          // The template's tool is passed to the character under the name accessory, as
          // characterOf does for the form.
          const { name, body, color, tool, line } = template
          return (
            <StatusRow
              key={name}
              lead={
                <CharacterView character={{ body, color, accessory: tool }} state="idle" size={36} label={name} still />
              }
              title={<b>{name}</b>}
              line={line}
              side={
                <Button icon="plus" aria-label={`Add ${name}`} onClick={() => onPick(template)}>
                  Add
                </Button>
              }
            />
          )
        })}
      </StatusList>
    </div>
  )
}
