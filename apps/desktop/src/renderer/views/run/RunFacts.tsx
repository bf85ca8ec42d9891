/*
 * Lists the facts of a run as name and value pairs, for the run drawer. State and control are
 * always there, while name, machine, repo and folder appear when known. A run tied to an agent
 * names that agent, and any other run names its coding tool instead.
 */
import { shortRepo } from '@varlo/backend/lib/repos'
import type { ReactNode } from 'react'
import { Tag } from '../../components/Chip'
import { HarnessMark, MemberFace } from '../../components/Faces'
import { RunState } from '../../components/work/RunState'
import type { RunCardClock } from '../../lib/react/useNow'
import type { Run } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { harnessLabel } from '../../lib/words/format'

interface RunFactsProps {
  run: Run
  /** What chat calls it while it is live. */
  label: string | undefined
  clock: RunCardClock
  machineOffline: boolean
}

export function RunFacts({ run, label, clock, machineOffline }: RunFactsProps) {
  const { me, members } = useSession()
  const { harness, machine, repo, folder, driver } = run
  // A run may carry its agent in either field; a2a goes first.
  const agent = (run.a2a ?? run.given)?.agent
  return (
    <dl className="run-drawer-facts">
      <Fact name="State">
        <RunState run={run} clock={clock} machineOffline={machineOffline} />
        {!run.taskId && !run.private && <Tag boxed>Unfiled</Tag>}
      </Fact>
      {agent ? (
        <Fact name="Agent">
          <MemberFace member={agent} members={members} size={20} />
          {agent.name}
        </Fact>
      ) : (
        <Fact name="Coding tool">
          <HarnessMark harness={harness} />
          {harnessLabel(harness)}
          {run.threadRef !== undefined && ' (T3 Code thread)'}
          {run.joined && ' (joined)'}
        </Fact>
      )}
      {label && (
        <Fact name="Name">
          <span title={`Mention it as @${label}`}>{label}</span>
        </Fact>
      )}
      {machine && (
        <Fact name="Machine">
          <span className="digits">{machine.name}</span>
        </Fact>
      )}
      {repo && <Fact name="Repo">{shortRepo(repo)}</Fact>}
      {folder && (
        <Fact name="Folder">
          <span className="digits">{folder}</span>
        </Fact>
      )}
      <Fact name="In control">
        {driver && <MemberFace member={driver} members={members} size={20} />}
        {driver?.name ?? 'Nobody'}
        {driver?.memberId === me.memberId && ' (you)'}
      </Fact>
    </dl>
  )
}

/**
 * A fragment keeps dt and dd as direct children of the dl, with no wrapper between them.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt>{name}</dt>
      <dd>{children}</dd>
    </>
  )
}
