import type { AgentId, Member } from '../../../lib/room/records'

export type Agent = Member & { agentId: AgentId }

/** What each section on how an agent is reached takes. */
export interface AgentSectionProps {
  agent: Agent
  /** The viewer added it, or is an admin. */
  canManage: boolean
  /** The viewer added it: nobody else chooses where its messages go. */
  isAdder: boolean
}

export function isAgent(member: Member): member is Agent {
  return member.agentId !== undefined
}
