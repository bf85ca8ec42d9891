import { cutWhole } from '@varlo/protocol/cutWhole'

const NAME_LENGTH = 255
const WORD_LENGTH = 64
const MOST_WORDS = 100
const LONGEST: Partial<Record<string, number>> = {
  hostname: NAME_LENGTH,
  home: NAME_LENGTH,
  os: NAME_LENGTH,
  bridgeVersion: NAME_LENGTH,
  tool: NAME_LENGTH,
  localRef: NAME_LENGTH,
  threadRef: NAME_LENGTH,
  sessionRef: NAME_LENGTH,
  tabRef: NAME_LENGTH,
  repo: 1_000,
  reason: 2_000,
  cwd: 1_000,
}

/**
 * Any member can play a bridge, and these texts stand on rows that the team's lists read all at once: a few large ones
 * would fail those lists, and the unlinking too. They are cut, since a refusal loses the message.
 */
export function withShortTexts<Report extends object>(report: Report): Report {
  return Object.fromEntries(Object.entries(report).map(([field, value]) => [field, shortened(field, value)])) as Report
}

function shortened(field: string, value: unknown): unknown {
  const longest = LONGEST[field]
  if (longest && typeof value === 'string') return cutWhole(value, longest)
  if (field === 'source' || field === 'vud') return withShortTexts(Object(value))
  if (field !== 'tools' && field !== 'features') return value
  return (value as string[]).slice(0, MOST_WORDS).map((word) => cutWhole(word, WORD_LENGTH))
}
