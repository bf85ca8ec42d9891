import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { Chip } from '../../../../components/Chip'
import { Tip } from '../../../../components/Tip'
import type { A2aEndpointRecord, AgentId } from '../../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../../lib/session'
import { Setting } from '../../pieces/Setting'
import type { AgentSectionProps } from '../agent'
import { EndpointDialog, type EndpointMode } from './EndpointDialog'
import { EndpointFacts } from './EndpointFacts'

export function A2AEndpoint({ agent: { agentId, name, addedBy }, canManage, isAdder }: AgentSectionProps) {
  const endpoint = useZozuQuery(api.a2a.get, { agentId })
  const [mode, setMode] = useState<EndpointMode>()
  if (endpoint === undefined) return null
  const adder = addedBy?.name ?? 'its person'
  const connect = isAdder && (
    <Button small icon="plus" data-focus-heir onClick={() => setMode('connect')}>
      Connect
    </Button>
  )
  return (
    <Setting
      label={endpoint ? 'A2A endpoint: Agent Card' : 'A2A endpoint'}
      side={endpoint ? <CardChip {...endpoint} /> : connect}
    >
      {endpoint ? (
        <EndpointFacts endpoint={endpoint} agentName={name} adder={adder} />
      ) : (
        <p className="hush">
          Connect an A2A gateway (Hermes, OpenClaw, or any A2A 1.0/0.3 agent) to send work from tasks and mentions.
        </p>
      )}
      {endpoint && canManage && (
        <EndpointButtons agentId={agentId} endpoint={endpoint} adder={adder} isAdder={isAdder} onOpen={setMode} />
      )}
      {mode && (
        <EndpointDialog
          agentId={agentId}
          agentName={name}
          mode={mode}
          currentUrl={endpoint?.cardUrl}
          onClose={() => setMode(undefined)}
        />
      )}
    </Setting>
  )
}

function CardChip({ status }: A2aEndpointRecord) {
  if (status === 'ready') return <Chip icon="check">Ready</Chip>
  return status === 'checking' ? <Chip>Reading its card…</Chip> : <Chip amber>Card not read</Chip>
}

interface EndpointButtonsProps {
  agentId: AgentId
  endpoint: A2aEndpointRecord
  adder: string
  isAdder: boolean
  onOpen: (mode: EndpointMode) => void
}

function EndpointButtons({ agentId, endpoint, adder, isAdder, onOpen }: EndpointButtonsProps) {
  const { endpointUrl, connection, credential, sendWork } = endpoint
  const check = useAct(api.a2a.checkConnection)
  const recheck = useAct(api.a2a.recheck, { success: 'Reading its card again' })
  const clearCredential = useAct(api.a2a.clearCredential, { success: 'Token deleted' })
  const update = useAct(api.a2a.update, { success: 'Saved' })
  const disconnect = useAct(api.a2a.disconnect, { success: 'Disconnected' })
  const mayCheck = endpointUrl !== undefined && connection?.status !== 'checking'
  return (
    <div className="settings-buttons">
      <Tip label={endpointUrl ? 'Tests the endpoint token and A2A version.' : 'Read the Agent Card first.'}>
        <Button small aria-disabled={!mayCheck || undefined} onClick={() => mayCheck && check({ agentId })}>
          Check connection
        </Button>
      </Tip>
      <Button small onClick={() => recheck({ agentId })}>
        Refresh card
      </Button>
      {isAdder && (
        <>
          <Button small onClick={() => onOpen('address')}>
            Change address
          </Button>
          <Button small data-focus-heir onClick={() => onOpen('token')}>
            {credential ? 'Replace token' : 'Add token'}
          </Button>
        </>
      )}
      {credential && (
        <Button small onClick={() => clearCredential({ agentId })}>
          Delete token
        </Button>
      )}
      <Button small onClick={() => update({ agentId, sendWork: sendWork === 'team' ? 'accountable' : 'team' })}>
        {sendWork === 'team' ? `Restrict to ${adder}` : 'Allow whole team'}
      </Button>
      <Button small variant="danger" onClick={() => disconnect({ agentId })}>
        Disconnect
      </Button>
    </div>
  )
}
