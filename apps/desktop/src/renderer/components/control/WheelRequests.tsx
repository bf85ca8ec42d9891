import type { Member, WheelRequest } from '../../lib/room/records'
import { Button } from '../Button'
import { MemberFace } from '../Faces'
import './control.css'

interface WheelRequestsProps<Id> {
  requests: { requestId: Id; from: WheelRequest['from'] }[]
  members: Member[]
  onAnswer: (answer: { requestId: Id; grant: boolean }) => unknown
}

export function WheelRequests<Id extends string>({ requests, members, onAnswer }: WheelRequestsProps<Id>) {
  if (requests.length === 0) return null
  return (
    <section>
      <h2>Asking for control</h2>
      {requests.map(({ requestId, from }) => (
        <div key={requestId} className="control-request on-amber">
          <p className="control-person">
            <MemberFace member={from} members={members} size={20} />
            <span>{from.name} wants control</span>
          </p>
          <div className="control-acts">
            <Button variant="primary" forGood onClick={() => onAnswer({ requestId, grant: true })}>
              Hand off
            </Button>
            <Button forGood onClick={() => onAnswer({ requestId, grant: false })}>
              Not now
            </Button>
          </div>
        </div>
      ))}
    </section>
  )
}
