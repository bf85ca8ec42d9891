/*
 * Shows everything about one agent: who it is, how it is reached, its runs and its keys. The
 * viewer's rights are worked out once from the session and handed to the sections, which decide
 * for themselves what to offer.
 */
import { api } from '@varlo/backend/api'
import { Checkbox } from '../../../components/Checkbox'
import { Face } from '../../../components/Faces'
import { Notice } from '../../../components/Notice'
import { CHECKS_IN, MCP_EVENTS_REACH } from '../../../lib/chat'
import { useAct, useSession } from '../../../lib/session'
import type { Agent } from './agent'
import { ConnectorSection } from './connectors/ConnectorSection'
import { McpEventsSection } from './connectors/McpEventsSection'
import { A2AEndpoint } from './endpoint/A2AEndpoint'
import { AgentRuns } from './endpoint/AgentRuns'
import { AgentKeys } from './keys/AgentKeys'
import { WebhookSection } from './WebhookSection'

export function AgentPanel({ agent }: { agent: Agent }) {
  const { me, isAdmin } = useSession()
  // An agent with no recorded adder has no adder among the viewers either, so only admins can
  // manage it.
  const isAdder = agent.addedBy?.memberId === me.memberId
  // Managing is wider than being the adder: an admin who didn't add the agent gets canManage true
  // and isAdder false. The reach then picks the sections: 'webhook' hides the A2A endpoint, 'a2a'
  // hides the webhook, and other values, including none, show both.
  const section = { agent, canManage: isAdder || isAdmin, isAdder }
  return (
    <section className="agents-panel" aria-label={agent.name}>
      <Identity agent={agent} mayPromote={isAdmin} isAdder={isAdder} />
      <ConnectorSection agentId={agent.agentId} />
      <McpEventsSection {...section} />
      {agent.reach !== 'webhook' && <A2AEndpoint {...section} />}
      {agent.reach !== 'a2a' && <WebhookSection {...section} />}
      <AgentRuns agent={agent} />
      <AgentKeys agent={agent} isAdder={isAdder} />
    </section>
  )
}

/**
 * The hint about making a key goes to the adder alone, while the other reach hints are for every
 * viewer. The Admin box takes its tick from the agent's role, so it follows the member record
 * rather than the click.
 */
function Identity({ agent, mayPromote, isAdder }: { agent: Agent; mayPromote: boolean; isAdder: boolean }) {
  const { memberId, name, role, addedBy, reach } = agent
  const setRole = useAct(api.members.setRole)
  return (
    <header className="agents-identity">
      <Face who={agent} state="idle" size={44} />
      <div>
        <h2>{name}</h2>
        <p className="help">
          {addedBy
            ? `Added by ${addedBy.name}. Inherits at most ${addedBy.name}'s permissions.`
            : 'It can do at most what the person who added it can.'}
        </p>
        {!reach && isAdder && <p className="help">Not connected yet. Make a key, and run the command beside it.</p>}
        {reach === 'checks_in' && <p className="help">{CHECKS_IN}. Messages wait until it next checks in.</p>}
        {reach === 'mcp_events' && (
          <p className="help">{MCP_EVENTS_REACH}. Wakes automatically on new messages or tasks.</p>
        )}
      </div>
      <Checkbox
        checked={role === 'admin'}
        disabled={!mayPromote}
        onChange={(isTicked) => setRole({ memberId, role: isTicked ? 'admin' : 'member' })}
      >
        Admin
      </Checkbox>
      {role === 'admin' && (
        <Notice tone="waiting">
          Admin agents have full admin access, including team machine terminals. Limit access with scopes, or revoke
          keys immediately.
        </Notice>
      )}
    </header>
  )
}
