import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { useNav } from '../../../lib/navigation/nav'
import type { Member } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { PersonFace } from './PersonFace'
import { agentDoing, type PersonEntry } from './personEntries'
import { StatusForm } from './StatusForm'

export function PersonCard({ person, onDone }: { person: PersonEntry; onDone: () => void }) {
  const { member, me, presence, agent } = person
  const nav = useNav()
  const openDirect = useAct(api.channels.openDirect)

  async function message() {
    const opened = await openDirect({ memberIds: [member.memberId] })
    if (!opened) return
    onDone()
    nav.go({ name: 'channel', channelId: opened.channelId })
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
        {member.status && !me && (
          <>
            <dt>Status</dt>
            <dd>{member.status}</dd>
          </>
        )}
      </dl>
      {me ? (
        <StatusForm status={member.status ?? ''} onDone={onDone} />
      ) : (
        <footer>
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
