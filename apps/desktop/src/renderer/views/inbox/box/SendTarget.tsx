import { memo, type ReactNode } from 'react'
import { VellMascot } from '../../../characters/VellMascot'
import { Button } from '../../../components/Button'
import { Face, HarnessMark, type Who } from '../../../components/Faces'
import { Icon } from '../../../components/Icon'
import { Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../../components/Menu'
import { Tip } from '../../../components/Tip'
import type { AgentId, MemberId, Vell } from '../../../lib/room/records'
import { INBOX_HARNESS, type SendTo } from '../../../lib/work/inboxSend'

export interface TaskAgent extends Who {
  memberId: MemberId
  agentId: AgentId
  isReachable: boolean
}

interface SendTargetProps {
  to: SendTo
  vell: Vell | null
  /** Those that can be one's Vell. */
  agents: TaskAgent[]
  /** Those that can be given a task. */
  taskAgents?: TaskAgent[]
  onTo: (to: SendTo) => void
  onVell: (memberId: MemberId | null) => void
}

interface Target {
  to: SendTo
  name: string
  line: string
  disabled?: boolean
}

/** Says where the Inbox's message goes, and chooses that and the person's Vell. */
export const SendTarget = memo(function SendTarget({
  to,
  vell,
  agents,
  taskAgents = agents,
  onTo,
  onVell,
}: SendTargetProps) {
  const targets = new Map(targetsOf(vell, taskAgents).map((target) => [keyOf(target.to), target]))

  function faceOf(target: SendTo, size: number) {
    if (target.kind === 'thread') return <HarnessMark harness={INBOX_HARNESS} size={size} />
    if (target.kind === 'agent') {
      return <Face who={taskAgents.find(({ agentId }) => agentId === target.agentId) ?? target} size={size} />
    }
    const agent = taskAgents.find(({ memberId }) => memberId === vell?.memberId)
    return agent ? <Face who={agent} size={size} /> : <VellMascot size={size} label="" still />
  }

  const chip = (
    <Tip label="Where this message goes">
      <Button variant="quiet" className="inbox-target">
        <span aria-hidden>{faceOf(to, 18)}</span>
        <span className="cut">{to.kind === 'agent' ? to.name : targets.get(to.kind)?.name}</span>
        <Icon name="chevron-down" />
      </Button>
    </Tip>
  )

  return (
    <Menu label="Send to" className="inbox-targets" side="top" align="end" offset={8} trigger={chip}>
      <MenuGroup label="Send to">
        <MenuChoice
          value={keyOf(to)}
          options={[...targets].map(([value, target]) => ({
            value,
            disabled: target.disabled,
            label: <Entry {...target} face={faceOf(target.to, 20)} />,
          }))}
          onChange={(key) => onTo(targets.get(key)?.to ?? to)}
        />
      </MenuGroup>
      <MenuSeparator />
      <MenuGroup label="Your Vell">
        <MenuChoice
          value={vell?.memberId}
          options={agents.map((agent) => ({
            value: agent.memberId,
            label: <Entry name={agent.name} face={<Face who={agent} size={20} />} />,
          }))}
          onChange={onVell}
        />
      </MenuGroup>
      {agents.length === 0 && (
        <p className="menu-empty small">Connect an agent over A2A or a routine webhook to set your Vell.</p>
      )}
      {vell && <MenuItem onClick={() => onVell(null)}>No Vell (start a thread)</MenuItem>}
    </Menu>
  )
})

function targetsOf(vell: Vell | null, taskAgents: TaskAgent[]): Target[] {
  const thread: Target = { to: { kind: 'thread' }, name: 'New thread', line: 'Claude Code in T3 Code' }
  const agents = taskAgents
    .filter(({ memberId }) => memberId !== vell?.memberId)
    .map(({ agentId, name }): Target => ({ to: { kind: 'agent', agentId, name }, name, line: 'Gets it as a task' }))
  if (!vell) return [thread, ...agents]
  const line = vell.reach ? 'Your Vell: replies or starts work' : "Your Vell: can't be reached now"
  return [{ to: { kind: 'vell' }, name: vell.name, line, disabled: !vell.reach }, thread, ...agents]
}

function keyOf(to: SendTo): string {
  return to.kind === 'agent' ? to.agentId : to.kind
}

function Entry({ face, name, line }: { face: ReactNode; name: string; line?: string }) {
  return (
    <>
      <span aria-hidden>{face}</span>
      <span className="grow">
        <span className="cut">{name}</span> {line && <span className="cut small soft">{line}</span>}
      </span>
    </>
  )
}
