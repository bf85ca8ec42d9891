import { isRecord } from '@varlo/protocol/isRecord'
import { MESSAGE_REASONS, type NotifyRequest } from '../../shared/notifySpec'

const ID_LIMIT = 200
const SESSION_LIMIT = 100
const MAX_LIVE_KEYS = 5000
// Cut rather than refused: an approval's text can carry a whole command, and its banner is still needed.
const DISPLAY_LIMIT = 500

type Given = Record<string, unknown>

export function parseNotifyRequest(value: unknown): NotifyRequest | undefined {
  if (!isRecord(value) || !isId(value.id)) return undefined
  if (value.kind === 'needs') return parseNeeds(value.id, value)
  if (value.kind === 'message') return parseMessage(value.id, value)
  if (value.kind === 'pair') return parsePair(value.id, value)
  if (value.kind === 'wheel') return parseWheel(value.id, value)
  return undefined
}

export function parseSession(value: unknown): string | undefined {
  return isId(value) && value.length <= SESSION_LIMIT ? value : undefined
}

export function parseLiveKeys(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.length <= MAX_LIVE_KEYS && value.every(isId) ? value : undefined
}

function parseNeeds(id: string, given: Given): NotifyRequest | undefined {
  const { who, task, text, canAllow, runId, promptId, taskId, terminalId, channelId } = given
  if (!isText(who) || !isText(task) || !isText(text) || typeof canAllow !== 'boolean') return undefined
  if (!isOptionalId(runId) || !isOptionalId(channelId) || (!runId && !channelId)) return undefined
  if (!isOptionalId(promptId) || !isOptionalId(taskId) || !isOptionalId(terminalId)) return undefined
  const words = { who: cut(who), task: cut(task), text: cut(text) }
  return { kind: 'needs', id, ...words, canAllow, runId, promptId, taskId, terminalId, channelId }
}

function parseMessage(id: string, given: Given): NotifyRequest | undefined {
  const { who, where, text, direct, channelId, messageId } = given
  const reason = MESSAGE_REASONS.find((known) => known === given.reason)
  if (!isText(who) || !isText(where) || !isText(text) || typeof direct !== 'boolean') return undefined
  if (!reason || !isId(channelId) || !isId(messageId)) return undefined
  return {
    kind: 'message',
    id,
    who: cut(who),
    where: cut(where),
    text: cut(text),
    direct,
    reason,
    channelId,
    messageId,
  }
}

function parsePair(id: string, { who, text, pairId }: Given): NotifyRequest | undefined {
  if (!isText(who) || !isText(text) || !isId(pairId)) return undefined
  return { kind: 'pair', id, who: cut(who), text: cut(text), pairId }
}

function parseWheel(id: string, { terminal, machine, terminalId }: Given): NotifyRequest | undefined {
  if (!isText(terminal) || !isId(terminalId) || (machine !== undefined && !isText(machine))) return undefined
  return { kind: 'wheel', id, terminal: cut(terminal), machine: machine && cut(machine), terminalId }
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isId(value: unknown): value is string {
  return isText(value) && value.length > 0 && value.length <= ID_LIMIT
}

function isOptionalId(value: unknown): value is string | undefined {
  return value === undefined || isId(value)
}

function cut(text: string): string {
  return text.slice(0, DISPLAY_LIMIT)
}
