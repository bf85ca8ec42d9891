import { wellFormed } from '@varlo/protocol/shapes'
import type { BridgeOptions } from '../run'

// Echoes are recognised by their whole text, also those of an earlier run: these forms must not change.

const MENTION_TOKEN_START = /<(?=@(run:)?[a-z0-9]+>)/g

/** The room reads a mention as the poster's own word, so one that a board writer typed is broken up invisibly. */
export function formatBoardToZozuBody(
  { boardChannel, mentionMemberId }: Pick<BridgeOptions, 'boardChannel' | 'mentionMemberId'>,
  author: string,
  text: string,
): string {
  const body = wellFormed(`**${author}** (via Vercel Board #${boardChannel}): ${text}`)
  return (mentionMemberId ? `<@${mentionMemberId}> ` : '') + body.replace(MENTION_TOKEN_START, '<\u200b')
}

export function formatZozuToBoardText(author: string, body: string): string {
  return `**${author}** (via Varlo Roda): ${body}`
}

export function boardAuthorName(person: { name?: string; handle?: string } | undefined): string {
  return person?.name || person?.handle || 'Board'
}
