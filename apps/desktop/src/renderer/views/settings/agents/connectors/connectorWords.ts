import { siteUrlFor } from '@varlo/protocol/roomAddresses'
import type { Connector, McpEventsSubscription } from '../../../../lib/room/records'
import { agoText, timeLeft } from '../../../../lib/words/format'

type Health = Pick<McpEventsSubscription, 'status' | 'expiresAt' | 'consecutiveFailures' | 'lastError'>

/** Hosted assistants reach only a hosted room. */
export function connectorAddress(roomUrl: string | undefined): string | undefined {
  const url = URL.parse(roomUrl ?? '')
  return url?.hostname.endsWith('.convex.cloud') ? `${siteUrlFor(url.origin)}/mcp` : undefined
}

/** An assistant names itself as it likes; this is the one thing about it that its sign-in proved. */
export function sourceOf({ clientId }: Pick<Connector, 'clientId'>): string | undefined {
  return URL.parse(clientId)?.host || undefined
}

export function connectorName({ agent, label }: Connector): string {
  return agent?.name ?? label
}

export function effectiveSubscriptionStatus({ status, expiresAt }: Health, now: number) {
  return expiresAt <= now ? 'expired' : status
}

export function subscriptionScopeLabel(scope: Partial<McpEventsSubscription>): string | undefined {
  if (scope.channelName) return scope.isDirect ? scope.channelName : `#${scope.channelName}`
  if (scope.privateChannel) return 'Private channel'
  if (scope.runId) return 'Scoped to 1 run'
  return scope.privateRun ? 'Private run' : undefined
}

export function subscriptionStatusChip(health: Health, now: number): { text: string; amber: boolean } {
  const { consecutiveFailures, lastError, expiresAt } = health
  const status = effectiveSubscriptionStatus(health, now)
  if (status === 'expired') return { text: 'Expired', amber: false }
  if (status === 'suspended') return { text: dotted('Suspended', lastError), amber: true }
  if (consecutiveFailures > 0) return { text: dotted(`${consecutiveFailures} failed`, lastError), amber: true }
  return { text: dotted('Active', timeLeft(expiresAt, now)), amber: false }
}

/** While the chip counts failures, the time left stands here. */
export function subscriptionLine(subscription: McpEventsSubscription, now: number): string {
  const { host, lastDeliveryAt, consecutiveFailures, expiresAt } = subscription
  const isFailing = effectiveSubscriptionStatus(subscription, now) === 'active' && consecutiveFailures > 0
  const delivered =
    lastDeliveryAt === undefined ? 'No deliveries yet' : `Last delivered ${agoText(lastDeliveryAt, now)}`
  return dotted(host && `Host ${host}`, delivered, isFailing && timeLeft(expiresAt, now))
}

function dotted(...parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(' · ')
}
