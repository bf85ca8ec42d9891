import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { Chip, Tag } from '../../../../components/Chip'
import { Cmd } from '../../../../components/Cmd'
import { ConfirmDialog } from '../../../../components/ConfirmDialog'
import { useNow } from '../../../../lib/react/useNow'
import type { McpEventsSubscription } from '../../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../../lib/session'
import { Setting } from '../../pieces/Setting'
import { StatusList, StatusRow } from '../../pieces/StatusRow'
import type { AgentSectionProps } from '../agent'
import {
  effectiveSubscriptionStatus,
  subscriptionLine,
  subscriptionScopeLabel,
  subscriptionStatusChip,
} from './connectorWords'

export function McpEventsSection({ agent: { agentId, reach }, canManage }: AgentSectionProps) {
  const subscriptions = useZozuQuery(api.connectors.subscriptions, { agentId })
  const revoke = useAct(api.connectors.revokeSubscription, { success: 'MCP Events subscription revoked' })
  const now = useNow(30_000)
  const [asked, setAsked] = useState<McpEventsSubscription>()
  if (!subscriptions || (subscriptions.length === 0 && reach !== 'mcp_events')) return null
  const active = subscriptions.filter((subscription) => effectiveSubscriptionStatus(subscription, now) === 'active')
  return (
    <Setting label="MCP Events" side={active.length > 0 && <Chip>{active.length} active</Chip>}>
      {subscriptions.length === 0 && <p className="hush">No active subscriptions.</p>}
      <StatusList aria-label="MCP Events subscriptions">
        {subscriptions.map((subscription) => (
          <SubscriptionRow
            key={subscription.subscriptionId}
            subscription={subscription}
            now={now}
            onRevoke={canManage ? () => setAsked(subscription) : undefined}
          />
        ))}
      </StatusList>
      {asked && (
        <ConfirmDialog
          danger
          title="Revoke this subscription?"
          confirmLabel="Revoke subscription"
          pendingText="Revoking subscription"
          onConfirm={() => revoke({ agentId, subscriptionId: asked.subscriptionId }).then(() => setAsked(undefined))}
          onClose={() => setAsked(undefined)}
        >
          Stops pushing <Cmd>{asked.name}</Cmd> events to this connector.
        </ConfirmDialog>
      )}
    </Setting>
  )
}

interface SubscriptionRowProps {
  subscription: McpEventsSubscription
  now: number
  onRevoke?: () => void
}

function SubscriptionRow({ subscription, now, onRevoke }: SubscriptionRowProps) {
  const scope = subscriptionScopeLabel(subscription)
  const { text, amber } = subscriptionStatusChip(subscription, now)
  const title = (
    <>
      <code>{subscription.name}</code> {scope && <Tag boxed>{scope}</Tag>}
    </>
  )
  const side = (
    <>
      <Chip amber={amber}>{text}</Chip>
      {onRevoke && (
        <Button small variant="danger" onClick={onRevoke}>
          Revoke
        </Button>
      )}
    </>
  )
  return <StatusRow title={title} line={subscriptionLine(subscription, now)} side={side} />
}
