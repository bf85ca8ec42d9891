/*
 * Explains how to connect a hosted assistant and lists the connections that need the user: those
 * waiting for approval first, then those that have ended. Both lists are cut from one query, so a
 * connection moves or disappears as its status changes.
 */
import { api } from '@varlo/backend/api'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { useQuery } from 'convex/react'
import { Button } from '../../../../components/Button'
import { Chip } from '../../../../components/Chip'
import type { Connector } from '../../../../lib/room/records'
import { useAccountAct } from '../../../../lib/session'
import { Command } from '../../pieces/Command'
import { Setting } from '../../pieces/Setting'
import { StatusList, StatusRow } from '../../pieces/StatusRow'
import { connectorAddress, connectorName } from './connectorWords'
import { Waiting } from './Waiting'

export function HostedAssistants() {
  // An unloaded list counts as empty, so the instructions show at once and the chip and rows
  // follow.
  const connectors = useQuery(api.connectors.list, {}) ?? []
  // Approved connectors fall into neither list, because they appear in the panel of their agent
  // instead.
  const waiting = connectors.filter(({ status }) => status === 'pending')
  const ended = connectors.filter(({ status }) => status === 'ended')
  const address = connectorAddress(BUILT_IN_ROOM_URL)
  return (
    <Setting label="Hosted assistants" side={waiting.length > 0 && <Chip amber>{waiting.length} waiting for you</Chip>}>
      <p className="soft">
        Add Varlo Roda in Grok Bot, ChatGPT, Meta AI or Claude{address ? ' with this MCP address' : ' once configured'},
        then sign in. Approve new connections below.
      </p>
      {address ? (
        <Command text={address} label="Connector address" />
      ) : (
        <p className="help">Connector address isn't configured for this room.</p>
      )}
      {waiting.length + ended.length > 0 && (
        <StatusList>
          {waiting.map((connector) => (
            <Waiting key={connector.connectorId} connector={connector} />
          ))}
          {ended.map((connector) => (
            <Ended key={connector.connectorId} connector={connector} />
          ))}
        </StatusList>
      )}
    </Setting>
  )
}

/**
 * An ended connection stays listed with its reason until the user removes it. The name is put into
 * the message beforehand, so the toast doesn't depend on the record still being there.
 */
function Ended({ connector }: { connector: Connector }) {
  const name = connectorName(connector)
  const remove = useAccountAct(api.connectors.remove, { success: `Removed ${name}` })
  return (
    <StatusRow
      title={<b>{name}</b>}
      line={`Connection ended: ${connector.why}. Remove it to reconnect.`}
      side={<Button onClick={() => remove({ connectorId: connector.connectorId })}>Remove</Button>}
    />
  )
}
