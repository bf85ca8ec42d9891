import { api } from '@varlo/backend/api'
import { Icon, type IconName } from '../../../components/Icon'
import { deliveryLine } from '../../../lib/chat'
import type { Delivery, Message, Run, Vell } from '../../../lib/room/records'
import { useSoftZozuQuery } from '../../../lib/session'
import { a2aTrouble } from './vellRules'
import '../../../components/chat/MessageLine.css'

interface StatusProps {
  message: Message
  vell: Vell
}

/** Under the member's last message while nothing has answered it. One that is on its way has no line. */
export function SendStatus({ message: { deliveries = [], a2aRuns = [] }, vell }: StatusProps) {
  const delivery = deliveries.find(({ to }) => to.memberId === vell.memberId) ?? deliveries[0]
  if (delivery) return <DeliveryStatus delivery={delivery} />
  if (a2aRuns[0]) return <A2AStatus runId={a2aRuns[0]} name={vell.name} />
  return (
    vell.reach === null && <StatusLine icon="alert">{`Couldn't reach ${vell.name}, so it didn't get this.`}</StatusLine>
  )
}

/** Under an earlier one: a later reply doesn't mean that this one arrived. */
export function FailedSend({ message, vell }: StatusProps) {
  const failed = message.deliveries?.find(({ to, status }) => to.memberId === vell.memberId && status === 'failed')
  return failed && <DeliveryStatus delivery={failed} />
}

export function StatusLine({ icon, children }: { icon?: IconName; children: string }) {
  return (
    <p className="message-line hush">
      {icon && <Icon name={icon} />}
      {children}
    </p>
  )
}

function DeliveryStatus({ delivery }: { delivery: Delivery }) {
  if (delivery.status !== 'failed' && delivery.status !== 'waiting') return null
  return <StatusLine icon={delivery.status === 'failed' ? 'alert' : 'clock'}>{deliveryLine(delivery).text}</StatusLine>
}

function A2AStatus({ runId, name }: { runId: Run['runId']; name: string }) {
  const run = useSoftZozuQuery(api.runs.get, { runId })
  const endpoint = useSoftZozuQuery(api.a2a.list, {})?.find(({ agentId }) => agentId === run?.a2a?.agent.agentId)
  const trouble = run && a2aTrouble(name, run, endpoint)
  return trouble && <StatusLine icon="alert">{trouble}</StatusLine>
}
