/*
 * Shows the connector behind one agent, with its address, its source and a button to disconnect
 * it. The link is found by searching the viewer's connectors for this agent, and without a match
 * the section stays out of the panel.
 */
import { api } from '@varlo/backend/api'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { useQuery } from 'convex/react'
import { Button } from '../../../../components/Button'
import type { AgentId } from '../../../../lib/room/records'
import { useAccountAct } from '../../../../lib/session'
import { agoText } from '../../../../lib/words/format'
import { Command } from '../../pieces/Command'
import { Setting } from '../../pieces/Setting'
import { connectorAddress, connectorName } from './connectorWords'
import { From } from './From'

/** Only for the person whose connector stands behind this agent. */
export function ConnectorSection({ agentId }: { agentId: AgentId }) {
  const connectors = useQuery(api.connectors.list, {})
  // The status counts as well as the agent: a pending or ended connector doesn't match, even if it
  // names this agent.
  const connector = connectors?.find(({ status, agent }) => status === 'approved' && agent?.agentId === agentId)
  // Hooks can't follow the early return, so this one runs even without a connector. The message is
  // then undefined, but there is no button to trigger it.
  const remove = useAccountAct(api.connectors.remove, {
    success: connector && `Disconnected ${connectorName(connector)}`,
  })
  if (!connector) return null
  const address = connectorAddress(BUILT_IN_ROOM_URL)
  return (
    <Setting label="Connector">
      {address ? (
        <Command text={address} label="Connector address" />
      ) : (
        <p className="help">The connector address is not configured for this room.</p>
      )}
      <div className="settings-buttons">
        <p className="grow soft">
          Connected
          <From connector={connector} />. Last active {agoText(connector.lastSeenAt)}.
        </p>
        <Button small variant="danger" onClick={() => remove({ connectorId: connector.connectorId })}>
          Disconnect
        </Button>
      </div>
    </Setting>
  )
}
