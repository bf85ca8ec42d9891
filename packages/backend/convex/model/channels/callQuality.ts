import type { Doc } from '../../_generated/dataModel'
import type { CallQuality } from './tables'

const RISING: CallQuality[] = ['standard', 'high', 'music']

export function withinTeamLimit(quality: CallQuality, { callQualityLimit = 'none' }: Doc<'teams'>): CallQuality {
  if (callQualityLimit === 'none') return quality
  return RISING.indexOf(quality) > RISING.indexOf(callQualityLimit) ? callQualityLimit : quality
}
