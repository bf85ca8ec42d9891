import { wellFormed } from '@varlo/protocol/wellFormed'
import type { BridgeOptions } from '../run'

// Echoes are recognised by their whole text, also those of an earlier run: these forms must not change.

const MENTION_TOKEN_START = /<(?=@(run:)?[a-z0-9]+>)/g
const EVERYONE_START = /(?<![\w@])@(?=everyone)/gi
const ZOZU_MAX_BODY_BYTES = 150_000
const CUT_NOTE = '…\n_(Too long for Varlo Roda: the rest is on the board)_'

/** The room reads a mention as the poster's own word, so one that a board writer typed is broken up invisibly. */
export function formatBoardToZozuBody(
  { boardChannel, mentionMemberId }: Pick<BridgeOptions, 'boardChannel' | 'mentionMemberId'>,
  author: string,
  text: string,
): string {
  const body = wellFormed(`**${author}** (via Vercel Board #${boardChannel}): ${text}`)
  const quiet = body.replace(MENTION_TOKEN_START, '<\u200b').replace(EVERYONE_START, '@\u200b')
  return withinRoomLimit((mentionMemberId ? `<@${mentionMemberId}> ` : '') + quiet)
}

export function formatZozuToBoardText(author: string, body: string): string {
  return `**${author}** (via Varlo Roda): ${body}`
}

export function boardAuthorName(person: { name?: string; handle?: string } | undefined): string {
  return person?.name || person?.handle || 'Board'
}

/** A post that the room refuses would hold up every later event of the board. */
function withinRoomLimit(body: string): string {
  if (Buffer.byteLength(body) <= ZOZU_MAX_BODY_BYTES) return body
  const space = new Uint8Array(ZOZU_MAX_BODY_BYTES - Buffer.byteLength(CUT_NOTE))
  return body.slice(0, new TextEncoder().encodeInto(body, space).read) + CUT_NOTE
}
