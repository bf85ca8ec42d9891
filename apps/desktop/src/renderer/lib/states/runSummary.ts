import {
  LIVE_LABEL,
  OFFLINE_STOP_LABEL,
  type RunState,
  STATE_META,
  STOPPING_LABEL,
  showRun,
  type WordedRun,
  ZOZU_CLOSED_LABEL,
} from './runWords'

const OFFLINE_LABEL = 'Machine offline'

const PLACE: Record<string, number> = {
  [STATE_META.waiting.label]: 1,
  [STATE_META.failed.label]: 2,
  [STOPPING_LABEL]: 3,
  [OFFLINE_STOP_LABEL]: 4,
  [STATE_META.working.label]: 5,
  [LIVE_LABEL]: 6,
  [OFFLINE_LABEL]: 7,
  [STATE_META.unknown.label]: 8,
  [ZOZU_CLOSED_LABEL]: 9,
  [STATE_META.done.label]: 10,
  [STATE_META.stopped.label]: 11,
} satisfies Record<string, number> & Record<(typeof STATE_META)[RunState]['label'], number>

const IN_A_SENTENCE: Record<string, string> = {
  [OFFLINE_LABEL]: 'on an offline machine',
  [STOPPING_LABEL]: 'stopping',
  [OFFLINE_STOP_LABEL]: 'awaiting stop confirmation offline',
  [ZOZU_CLOSED_LABEL]: 'closed in Roda',
}

/** A task's runs counted by state: "2 runs done", "3 runs: 2 failed, 1 working". */
export function stateSummary(runs: readonly WordedRun[], offlineIds: ReadonlySet<string> = new Set()): string {
  const labels = runs.map((run) => summaryLabel(run, offlineIds))
  const kinds = [...new Set(labels)].sort((a, b) => (PLACE[a] ?? 0) - (PLACE[b] ?? 0))
  const words = (label: string) => IN_A_SENTENCE[label] ?? label.toLowerCase()
  if (kinds.length <= 1) return [`${runs.length} runs`, ...kinds.map(words)].join(' ')
  const counts = kinds.map((kind) => `${labels.filter((label) => label === kind).length} ${words(kind)}`)
  return `${runs.length} runs: ${counts.join(', ')}`
}

/** The run whose state an Inbox row shows in that section; nothing where the row's lead run serves. */
export function rowRun<Run extends { state: RunState }>(section: string, runs: readonly Run[]): Run | undefined {
  const first = (...states: RunState[]) => runs.find((run) => states.includes(run.state))
  if (section === 'working') return first('working') ?? first('unknown')
  if (section === 'offline') return first('waiting') ?? first('working', 'unknown')
  return undefined
}

export function failedNote(runs: readonly { state: RunState }[]): string | undefined {
  const failed = runs.filter((run) => run.state === 'failed').length
  return failed > 0 ? `${failed} of ${runs.length} runs failed` : undefined
}

/** "you, Ana and Hermes". */
export function waitingNames(names: readonly string[]): string {
  const ordered = names.toSorted((a, b) => Number(b === 'you') - Number(a === 'you'))
  const last = ordered.pop() ?? ''
  return ordered.length > 0 ? `${ordered.join(', ')} and ${last}` : last
}

function summaryLabel(run: WordedRun, offlineIds: ReadonlySet<string>): string {
  const { glyph, label } = showRun(run, 0, run.machine && offlineIds.has(run.machine.machineId))
  return glyph === 'offline' && label !== OFFLINE_STOP_LABEL ? OFFLINE_LABEL : label
}
