import { Line, StepHead } from './StepHead'
import { CALL_PERMISSIONS } from './setupSpec'
import type { Linking } from './useLinking'

export function DoneStep({ isMac, allowed, linking }: { isMac: boolean; allowed: number; linking: Linking }) {
  const { linked, current } = linking
  const isLinked = current?.status === 'paired' && current.machine !== null
  const name = linked ?? (isLinked ? (current.machine?.name ?? "this computer's machine") : undefined)
  const hasAll = allowed === CALL_PERMISSIONS.length
  return (
    <>
      <StepHead title={name && (hasAll || !isMac) ? 'All set' : 'Ready to start'} />
      <ul className="setup-lines">
        {isMac && (
          <Line icon={hasAll ? 'check' : 'clock'}>
            {hasAll ? 'Microphone, camera and screen sharing allowed.' : `${allowed} of 3 call permissions allowed.`}
          </Line>
        )}
        <Line icon={name ? 'check' : 'clock'}>
          {name ? `Linked as ${name}.` : 'Not linked. Link it any time in Settings, Machines.'}
        </Line>
      </ul>
      <h2>How Varlo Roda works</h2>
      <ul className="setup-lines">
        <Line icon="inbox">
          <b>Your Inbox</b> holds what needs you, what's working and what's done.
        </Line>
        <Line icon="people">
          <b>Roster</b> shows every agent and its status.
        </Line>
        <Line icon="wheel">
          <b>Control</b> passes between teammates, one person at a time.
        </Line>
      </ul>
    </>
  )
}
