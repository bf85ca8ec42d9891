import { personDriving } from '@varlo/backend/lib/machineRules'
import { Notice } from '../../components/Notice'
import { T3PairingNote } from '../../components/work/T3PairingNote'
import { useNow } from '../../lib/react/useNow'
import { ACCESS_META, MINUTE } from '../../lib/words/format'
import type { ThreadFacts } from './threadFacts'

export function ThreadNotes({ facts }: { facts: ThreadFacts }) {
  const now = useNow(MINUTE)
  const { run, thread, machine, machineName, goesOn, isOffline, isStarter, isDriver, ownsMachine } = facts
  const person = goesOn && isStarter && !isDriver && !ownsMachine && personDriving(machine)
  return (
    <div className="thread-notes thread-column" role="status">
      {person && machine && (
        <Notice>
          <span className="digits">{machine.name}</span> is set to {ACCESS_META[machine.mostOpenAccess].label}, so{' '}
          {person.name} is in control of every thread there, yours included. It keeps going, and you can{' '}
          {thread.access === 'watch' ? 'watch it' : 'suggest messages for it'}.
        </Notice>
      )}
      {machine && <T3PairingNote status={machine.t3} machineName={machine.name} now={now} onlyNeedsYou withChip />}
      {isOffline && <Notice>{run.machine?.name} is offline. Updates resume when it reconnects.</Notice>}
      {!thread.showsConversation && !isOffline && (
        <Notice>Update Varlo Roda on {machineName} to view this thread here.</Notice>
      )}
    </div>
  )
}
