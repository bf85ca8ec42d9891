import type { Id } from '@varlo/backend/dataModel'
import type { Member } from '../lib/room/records'

export const ANA = sampleMember('Ana', { role: 'admin' })
export const BEN = sampleMember('Ben')
export const CLEO = sampleMember('Cleo')

export function anasAgent(name: string, character: Member['character']): Member {
  return sampleMember(name, { kind: 'agent', agentId: name as Id<'agents'>, addedBy: ANA, character })
}

function sampleMember(name: string, fields: Partial<Member> = {}): Member {
  return { memberId: name.toLowerCase(), name, kind: 'person', role: 'member', ...fields } as Member
}
