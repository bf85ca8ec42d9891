import { onOneLine } from '@varlo/protocol/hiddenCharacters'
import { wellFormed } from '@varlo/protocol/wellFormed'
import { withoutTrailingSlashes } from '../../client/addresses'
import type { BoardEvent } from '../sides/boardRecords'

// A room task's description ties it to its board task with a footer of two lines:
//   [Vercel Board https://board.example #dev task 17]
//   Board status: claimed by Noor

const MAX_TITLE_LENGTH = 160
const MAX_DETAIL_LENGTH = 200
const FOOTER = /\[Vercel Board ([^\s\]]+) #([^\s\]]+) task ([^\s\]]+)\](?:\r?\n(Board status:[^\r\n]*))?/g
const STATUS_LINE = /^\r?\nBoard status:([^\r\n]*)/

export interface BoardTaskLink {
  origin: string
  channel: string
  boardTaskId: string
}

interface Words {
  title: string
  description?: string
}

export function normalizeBoardOrigin(boardBase: string): string {
  if (!URL.canParse(boardBase)) return withoutTrailingSlashes(boardBase.trim()).toLowerCase()
  const { origin, pathname } = new URL(boardBase)
  return origin.toLowerCase() + withoutTrailingSlashes(pathname)
}

/** The last marker counts. */
export function extractBoardTaskLink(description = ''): (BoardTaskLink & { completed: boolean }) | undefined {
  const found = [...description.matchAll(FOOTER)].at(-1)
  if (!found) return undefined
  const [, origin = '', channel = '', boardTaskId = '', status = ''] = found
  return { origin, channel, boardTaskId, completed: /^Board status:\s*completed\b/.test(status) }
}

/**
 * Whether a board task has been in the room twice: a second bridge copies this one's copies back. Only the board's are
 * asked, since people in the room copy a task by hand, footers and all.
 */
export function hasGoneRound(text = ''): boolean {
  const [first, second] = [...text.matchAll(FOOTER)].slice(-2)
  if (!first || !second || first[1] !== second[1] || first[2] !== second[2]) return false
  return text.slice(first.index + first[0].length, second.index).trim() === ''
}

/** A footer that somebody has moved is rewritten where it stands. */
export function upsertBoardStatusFooter(description = '', link: BoardTaskLink, stateLine: string): string {
  const marker = markerIn(description, link)
  const footer = `${marker}\nBoard status: ${stateLine}`
  const pieces = description.split(marker)
  if (pieces.length === 1) return description.trim() ? `${description.trimEnd()}\n\n${footer}` : footer
  const withStatus = pieces.findIndex((piece, index) => index > 0 && STATUS_LINE.test(piece))
  const place = Math.max(1, withStatus)
  return pieces.slice(0, place).join(marker) + footer + pieces.slice(place).join(marker).replace(STATUS_LINE, '')
}

export function stripBoardStatusFooter(description = '', link: BoardTaskLink): string {
  const pieces = description.split(markerIn(description, link))
  return pieces
    .map((piece, index) => withoutLineBreaksAround(index > 0 ? piece.replace(STATUS_LINE, '') : piece))
    .join('\n\n')
    .trim()
}

/** The description after the board's text has changed: that text, and the old status below it. */
export function replaceBoardTaskBodyPreservingFooter(
  description = '',
  text: string,
  link: BoardTaskLink,
  fallbackState: string,
): string {
  const own = linkIn(description, link)
  const statuses = description.split(markerOf(own)).map((piece) => STATUS_LINE.exec(piece)?.[1]?.trim())
  return upsertBoardStatusFooter(wellFormed(text), own, statuses.slice(1).find(Boolean) ?? fallbackState)
}

/** Also the key by which a change of text is noticed. A task that isn't on the board yet has no link. */
export function formatVarloTaskTextForBoard(task: Words, link?: BoardTaskLink): string {
  const { title, body, repeatsTitle } = partsOf(task, link)
  if (!body) return title
  return repeatsTitle ? body : `${title}\n\n${body}`
}

/** For a board that won't let the bridge edit the task. */
export function formatZozuTaskEditFallbackNote(task: Words, link: BoardTaskLink): string {
  const { title, body, repeatsTitle } = partsOf(task, link)
  const rest = repeatsTitle ? body.slice(firstLineOf(body).length).trim() : body
  return `Varlo Roda task updated: **${title}**${rest && `\n\n${rest}`}`
}

/** For the text that gives way where both sides have changed theirs. */
export function formatReplacedTextNote(replaced: { board: string } | { room: string }): string {
  if ('board' in replaced) return `Varlo Roda task text replaces this one:\n\n${replaced.board}`
  return `Varlo Roda task text is replaced by the board's. It was:\n\n${replaced.room}`
}

export function extractTaskTitle(text: string, boardTaskId: string): string {
  const firstLine = text.split('\n').find((line) => onOneLine(line))
  return firstLine ? truncateCodePoints(onOneLine(firstLine), MAX_TITLE_LENGTH) : `Vercel Board task #${boardTaskId}`
}

export function formatBoardStateLine({ type, actor, payload, message }: BoardEvent, state: string): string {
  const task = message?.task
  const namesActor = ['task.claimed', 'task.completed', 'task.failed'].includes(type)
  const who = namesActor && (actor?.name ?? actor?.handle ?? payload?.by?.name ?? payload?.by?.handle)
  const kind = type === 'task.blocked' && (payload?.kind ?? task?.blocked?.kind)
  const detail = oneLine(payload?.result ?? payload?.reason ?? task?.result ?? task?.reason ?? task?.blocked?.reason)
  const words = [state, who && `by ${who}`, kind && `(${kind})`]
  if (detail) words.push(`— ${truncateCodePoints(detail, MAX_DETAIL_LENGTH)}`)
  return oneLine(words.filter(Boolean).join(' '))
}

function truncateCodePoints(text: string, limit: number): string {
  // A code point takes at most two units, and the rest of an endless text would only cost time.
  const codePoints = [...wellFormed(text.slice(0, 2 * limit + 2))]
  return codePoints.length <= limit ? codePoints.join('') : `${codePoints.slice(0, limit - 1).join('')}…`
}

function partsOf({ title: rawTitle, description = '' }: Words, link: BoardTaskLink | undefined) {
  const title = rawTitle.trim()
  const body = link ? stripBoardStatusFooter(description, link) : description.trim()
  return { title, body, repeatsTitle: onOneLine(firstLineOf(body)) === onOneLine(title) }
}

function firstLineOf(text: string): string {
  return text.split('\n', 1)[0] ?? ''
}

/** A prerequisite may have come from another channel of the board, which its marker then names. */
function linkIn(description: string, link: BoardTaskLink): BoardTaskLink {
  const found = extractBoardTaskLink(description)
  return found?.origin === link.origin && found.boardTaskId === link.boardTaskId ? found : link
}

function markerIn(description: string, link: BoardTaskLink): string {
  return markerOf(linkIn(description, link))
}

function markerOf({ origin, channel, boardTaskId }: BoardTaskLink): string {
  return `[Vercel Board ${origin} #${channel} task ${boardTaskId}]`
}

function withoutLineBreaksAround(text: string): string {
  return text.replace(/^[\r\n]+|(?<![\r\n])[\r\n]+$/g, '')
}

function oneLine(text = ''): string {
  return wellFormed(text).replace(/\s+/g, ' ').trim()
}
