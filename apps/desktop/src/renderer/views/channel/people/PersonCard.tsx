import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { useCall } from '../../../lib/call/callContext'
import { useJoinCall } from '../../../lib/call/useJoinCall'
import { useNav } from '../../../lib/navigation/nav'
import type { ChannelId, Member } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { PersonFace } from './PersonFace'
import { agentDoing, type PersonEntry } from './personEntries'
import { StatusForm } from './StatusForm'

interface PersonCardProps {
  person: PersonEntry
  onStatusSet: () => void
  onDone: () => void
}

export function PersonCard({ person, onStatusSet, onDone }: PersonCardProps) {
  const { member, me, presence, agent, inCall } = person
  const ownCall = useCall()
  const join = useJoinCall()
  const nav = useNav()
  const openDirect = useAct(api.channels.openDirect)

  async function message() {
    const opened = await openDirect({ memberIds: [member.memberId] })
    if (!opened) return
    onDone()
    nav.go({ name: 'channel', channelId: opened.channelId })
  }

  function joinTheirCall(channelId: ChannelId) {
    onDone()
    nav.go({ name: 'channel', channelId })
    void join(channelId)
  }

  return (
    <>
      <header>
        <PersonFace person={person} size={48} />
        <div className="grow">
          <h2 className="cut">{member.name}</h2>
          <p className="hush">{roleOf(member)}</p>
        </div>
      </header>
      <dl>
        <dt>{agent ? 'Doing' : 'Here'}</dt>
        <dd>{agent ? agentDoing(person) : presence.label}</dd>
        {inCall && (
          <>
            <dt>Call</dt>
            <dd>{inCall.where}</dd>
          </>
        )}
        {member.status && !me && (
          <>
            <dt>Status</dt>
            <dd>{member.status}</dd>
          </>
        )}
      </dl>
      {me ? (
        <StatusForm status={member.status ?? ''} onSet={onStatusSet} onCancel={onDone} />
      ) : (
        <footer>
          {inCall && inCall.channelId !== ownCall.channelId && (
            <Button icon="volume" onClick={() => joinTheirCall(inCall.channelId)}>
              Join their call
            </Button>
          )}
          <Button variant="primary" onClick={message}>
            Message
          </Button>
          <Button onClick={onDone}>Close</Button>
        </footer>
      )}
    </>
  )
}

function roleOf({ kind, role, addedBy }: Member): string {
  if (kind === 'agent') return addedBy ? `Agent, added by ${addedBy.name}` : 'Agent'
  return role === 'admin' ? 'Admin' : 'Member'
}
