import { Face, MemberFace } from '../../../components/Faces'
import type { PersonEntry } from './personEntries'

export function PersonFace({ person: { member, presence, agent }, size }: { person: PersonEntry; size: number }) {
  if (!agent) return <MemberFace member={member} size={size} presence={presence} />
  return <Face who={member} size={size} state={agent.state === 'unknown' ? 'idle' : agent.state} />
}
