import type { CharacterState } from '../../characters/looks'
import { Face, HarnessMark, type Who } from '../../components/Faces'
import type { Run } from '../../lib/room/records'

interface LeadFaceProps {
  who: Who | undefined
  lead: Run | undefined
  state: CharacterState
  size: number
}

/** Whoever is named, else the lead run's harness. */
export function LeadFace({ who, lead, ...look }: LeadFaceProps) {
  return who ? <Face who={who} {...look} /> : <HarnessMark harness={lead?.harness ?? 'shell'} {...look} />
}
