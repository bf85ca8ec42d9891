import { api } from '@varlo/backend/api'
import { Button } from '../../components/Button'
import { MemberFace } from '../../components/Faces'
import type { WheelRequest } from '../../lib/records'
import { useAct, useSession } from '../../lib/session'

export function WheelRequests({ requests }: { requests: WheelRequest[] }) {
  const { members } = useSession()
  const answer = useAct(api.terminals.answerWheelRequest)
  return (
    <section>
      <h2>Asking for control</h2>
      {requests.map(({ requestId, from }) => (
        <div key={requestId} className="terminal-request on-amber">
          <p className="terminal-person">
            <MemberFace member={from} members={members} size={20} />
            <span>{from.name} wants control</span>
          </p>
          <div className="terminal-acts">
            <Button variant="primary" onClick={() => answer({ requestId, grant: true })}>
              Hand off
            </Button>
            <Button onClick={() => answer({ requestId, grant: false })}>Not now</Button>
          </div>
        </div>
      ))}
    </section>
  )
}
