import { quotedStretches } from './quotedText'

/**
 * A Markdown body names members and runs by token, so that a mention goes on naming the same one when a name
 * changes or two share it, and so that the room can tell from the body alone whom a message addresses.
 */

export type MessageFormat = 'markdown' | 'html'

export type MentionToken = { id: string; run: boolean; start: number; text: string }

const TOKEN = /<@(run:)?([a-z0-9]{8,64})>/g
const EVERYONE = /(?<![A-Za-z0-9_@/])[@＠]everyone\b(?!\/\w)/gi

/** Chinese and Japanese keyboards type a wide "＠". */
export function hasMentionSign(text: string): boolean {
  return /[@＠]/.test(text)
}

export function memberToken(memberId: string): string {
  return `<@${memberId}>`
}

export function runToken(runId: string): string {
  return `<@run:${runId}>`
}

export function mentionTokens(body: string): MentionToken[] {
  return Array.from(body.matchAll(TOKEN), ({ 0: text, 1: run, 2: id = '', index }) => ({
    id,
    run: run !== undefined,
    start: index,
    text,
  }))
}

export function mentionsEveryone(body: string): boolean {
  const calls = Array.from(body.matchAll(EVERYONE), ({ index }) => index)
  if (calls.length === 0) return false
  const quoted = quotedStretches(body)
  return calls.some((at) => !quoted.some(({ start, end }) => start <= at && at < end))
}

/** Each id once, in the order of its first appearance. A page names nobody. */
export function namedIn(
  body: string,
  format: MessageFormat,
): { memberIds: string[]; runIds: string[]; everyone: boolean } {
  if (format === 'html') return { memberIds: [], runIds: [], everyone: false }
  const tokens = mentionTokens(body)
  return {
    memberIds: [...new Set(tokens.filter((token) => !token.run).map((token) => token.id))],
    runIds: [...new Set(tokens.filter((token) => token.run).map((token) => token.id))],
    everyone: mentionsEveryone(body),
  }
}
