import { type EventOccurrence, MESSAGE_EVENT, PAIR_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import { textAt } from './filters'

export function formatEventLine(event: EventOccurrence): string {
  return printable(`[${event.cursor}] ${wordsOf(event)}`)
}

/** Other people wrote these texts, and a terminal would obey their escape sequences. */
export function printable(text: string): string {
  return text.replace(/\p{Cc}/gu, ' ')
}

export function collapsed(text: string): string {
  return printable(text).replace(/\s+/g, ' ').trim()
}

/** An agent and a person can have one name. */
function writerOf(at: (path: string, otherwise?: string) => string): string {
  const name = at('author.name', 'Someone')
  if (at('asRun.label')) return `${at('asRun.label')}, a run of ${name}`
  if (at('author.kind') !== 'agent') return name
  return at('author.addedBy.name') ? `${name}, ${at('author.addedBy.name')}'s agent` : `${name}, an agent`
}

function wordsOf({ name, data }: EventOccurrence): string {
  const at = (path: string, otherwise = '') => textAt(data, path) ?? otherwise
  switch (name) {
    case MESSAGE_EVENT: {
      const work = `run ${at('runId')}${at('title') && ` "${collapsed(at('title'))}"`}`
      const place = data.runId ? work : at('channel.label', at('channelId'))
      return `${place} · ${writerOf(at)} (${at('reason', 'addressed')}): ${collapsed(at('preview'))}`
    }
    case PAIR_EVENT:
      return `pair ${at('pairId')} · ${at('from.name', 'Someone')}: ${collapsed(at('body'))}`
    case TASK_EVENT: {
      const needCount = Array.isArray(data.openNeedIds) ? data.openNeedIds.length : 0
      const change = at('change', 'updated') + (needCount > 0 ? `, waiting on ${needCount}` : '')
      return `task ${at('taskId')} (${change}) · ${collapsed(at('title'))} [${at('column')}]`
    }
    default:
      return `run ${at('runId')}${at('label') && ` ${at('label')}`} → ${at('state')}`
  }
}
