import type { Doc } from '../../_generated/dataModel'
import type { CallQuality } from './tables'

const RANK: Record<CallQuality, number> = { standard: 1, high: 2, music: 3 }

export function withinTeamLimit(quality: CallQuality, { callQualityLimit = 'none' }: Doc<'teams'>): CallQuality {
  if (callQualityLimit === 'none') return quality
  return RANK[quality] > RANK[callQualityLimit] ? callQualityLimit : quality
}
