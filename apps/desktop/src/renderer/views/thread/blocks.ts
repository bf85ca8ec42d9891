import { byOrder } from '@varlo/protocol/threadItems'
import type { ShownThreadItem as Item } from '../../lib/room/records'
import { counted } from '../../lib/words/format'

const WORK: Item['kind'][] = ['tool', 'reasoning', 'file_change']
const STRETCH_ITEMS = 50

const OUTCOMES = new Map([
  ['accept', 'Allowed'],
  ['acceptForSession', 'Allowed'],
  ['acceptAlways', 'Allowed'],
  ['decline', 'Denied'],
  ['resolved', 'Answered'],
  ['saved', 'Entered in T3 Code'],
  ['expired', 'Cancelled'],
])

/** A work block keeps its key while it grows at its end. */
export type ThreadBlock = { key: string } & ({ kind: 'work'; items: Item[] } | { kind: Item['kind']; item: Item })

export type DiffLine = { text: string; kind: 'file' | 'hunk' | 'add' | 'del' | 'same' }

/** Oldest first. Steps that follow one another are one block. */
export function threadBlocks(items: readonly Item[]): ThreadBlock[] {
  const blocks: ThreadBlock[] = []
  for (const item of items.toSorted(byOrder)) {
    const last = blocks.at(-1)
    if (!WORK.includes(item.kind)) blocks.push({ key: item.itemId, kind: item.kind, item })
    else if (last?.kind === 'work') last.items.push(item)
    else blocks.push({ key: item.itemId, kind: 'work', items: [item] })
  }
  return blocks
}

/** By the items' order, so that a block stays in its stretch when others come before or after it. */
export function inStretches(blocks: ThreadBlock[]): [number, ThreadBlock[]][] {
  const stretches = new Map<number, ThreadBlock[]>()
  for (const block of blocks) {
    const first = 'items' in block ? block.items[0] : block.item
    const key = Math.floor((first?.order ?? 0) / STRETCH_ITEMS)
    stretches.set(key, [...(stretches.get(key) ?? []), block])
  }
  return [...stretches]
}

export function isRunning({ status }: Item): boolean {
  return status === 'running' || status === 'inProgress'
}

export function stepAtWork(items: Item[]): Item | undefined {
  return items.findLast((item) => isRunning(item) || item.streaming)
}

export function workLine(items: Item[]): string {
  const step = stepAtWork(items)
  if (step?.kind === 'reasoning') return 'Working: thinking'
  if (step?.kind === 'file_change') return `Working: editing ${step.title || 'a file'}`
  if (step) return `Working: running ${step.title || 'a tool'}`

  const tools = items.filter(({ kind }) => kind === 'tool')
  const commands = tools.filter(({ tool }) => tool === 'command').length
  const searches = tools.filter(({ tool }) => tool === 'search' || tool === 'web').length
  const files = new Set(items.filter(({ kind }) => kind === 'file_change').map(({ title }) => title)).size
  const did = (verb: string, count: number, noun: string) => (count > 0 ? [`${verb} ${counted(count, noun)}`] : [])
  const parts = [
    ...did('ran', commands, 'command'),
    ...did('edited', files, 'file'),
    ...did('searched', searches, 'time'),
    ...did('used', tools.length - commands - searches, 'tool'),
  ]
  if (parts.length === 0) parts.push('thought it through')
  const failed = items.filter((item) => item.failed).length
  if (failed > 0) parts.push(`${failed} failed`)
  const times = items.flatMap(({ at }) => at ?? [])
  const elapsedMs = Math.max(...times) - Math.min(...times)
  return [elapsedMs >= 1000 ? `Worked ${took(elapsedMs)}` : 'Worked', ...parts].join(', ')
}

export function took(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / 1000))
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.round(seconds / 60)
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

export function checkpointLine({ files = [] }: Item): string {
  if (files.length === 0) return 'Changed no files'
  const sum = (field: 'additions' | 'deletions') => files.reduce((total, file) => total + file[field], 0)
  return `Changed ${counted(files.length, 'file')} (+${sum('additions')} −${sum('deletions')})`
}

/** Nothing while it is pending. */
export function requestOutcome({ outcome }: Item): string | undefined {
  return outcome && (OUTCOMES.get(outcome) ?? outcome.charAt(0).toUpperCase() + outcome.slice(1))
}

export function diffLines(diff: string): DiffLine[] {
  return diff.split('\n').map((text) => ({ text, kind: kindOfLine(text) }))
}

function kindOfLine(text: string): DiffLine['kind'] {
  if (text.startsWith('+++') || text.startsWith('---') || text.startsWith('diff --git')) return 'file'
  if (text.startsWith('@@')) return 'hunk'
  return text.startsWith('+') ? 'add' : text.startsWith('-') ? 'del' : 'same'
}
